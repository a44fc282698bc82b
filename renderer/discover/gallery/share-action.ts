/** What the viewer's toolbar does with the open picture. */
export type ShareAction = 'copy' | 'reveal' | 'save';
