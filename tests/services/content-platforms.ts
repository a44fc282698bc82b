import { Catalogue } from './catalogue/catalogue.ts';
import { CurseforgeService } from './curseforge.ts';
import { ModrinthService } from './modrinth.ts';
import { PictureService } from './pictures.ts';

export async function startContentPlatforms(catalogue = new Catalogue()) {
  const pictures = await new PictureService().start();
  return {
    pictures,
    modrinth: await new ModrinthService(catalogue, pictures).start(),
    curseforge: await new CurseforgeService(catalogue, pictures).start(),
  };
}
