/** One black pixel, as a PNG file. */
export const TINY_PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg==',
  'base64',
);

/** The same picture as a data URL, as pages get it. */
export const TINY_PICTURE_URL = `data:image/png;base64,${TINY_PICTURE.toString('base64')}`;
