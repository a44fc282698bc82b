import type { Project } from '../../../bridge/records/content.ts';

/** What a card shows of a project. */
export type ListedProject = Pick<
  Project,
  | 'id'
  | 'source'
  | 'type'
  | 'name'
  | 'summary'
  | 'author'
  | 'iconUrl'
  | 'gallery'
  | 'featuredGallery'
  | 'downloadCount'
>;
