/** Every event that the back end sends to the windows, with its payload. */
export interface Events {}
