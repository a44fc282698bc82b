/** The marks and sizes of the records of which a ZIP archive consists. */
export const ENTRY_HEADER = 0x04034b50;
export const ENTRY_HEADER_BYTES = 30;
export const DIRECTORY_RECORD = 0x02014b50;
export const DIRECTORY_RECORD_BYTES = 46;
/** The record that ends an archive. */
export const END = 0x06054b50;
export const END_BYTES = 22;
/** The same record with 64-bit fields (ZIP64), and the locator that says where that record is. */
export const END_64 = 0x06064b50;
export const END_64_BYTES = 56;
export const LOCATOR_64 = 0x07064b50;
export const LOCATOR_64_BYTES = 20;
/** Stands in a field of 16 or 32 bits when the value itself is in a 64-bit record or an extra field. */
export const SEE_64_BIT = { short: 0xffff, long: 0xffffffff };

/** How an entry is packed. */
export const STORED = 0;
export const DEFLATED = 8;
