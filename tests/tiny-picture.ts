/** One black pixel, as a PNG file. */
export const TINY_PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg==',
  'base64',
);

/** The pixel as a page gets it. */
export const TINY_PICTURE_URL = `data:image/png;base64,${TINY_PICTURE.toString('base64')}`;
