import { pageAddress } from '../../bridge/scheme-address.ts';
import type { Program } from './program.ts';

/** Returns the picture's width in pixels, or 0 if the main window can't load it. */
export async function widthOfPicture(program: Program, address: string): Promise<unknown> {
  const page = await program.window();
  return page.evaluate(`new Promise((resolve) => {
    const image = new Image();
    image.onload = () => resolve(image.naturalWidth);
    image.onerror = () => resolve(0);
    image.src = ${JSON.stringify(pageAddress(address))};
  })`);
}
