import type { ContentItem } from '../../../bridge/records/content.ts';
import { QuestionStore } from '../question-store.svelte.ts';

export interface DependentsWarning {
  action: 'delete' | 'disable';
  /** What the user wants to delete or disable; at least one. */
  targets: readonly Pick<ContentItem, 'projectId' | 'source' | 'name' | 'iconUrl'>[];
  /** The installed items that need them. */
  dependents: readonly ContentItem[];
}

/** Asks whether to delete or disable content although other content needs it. */
export const dependentsWarningStore = new QuestionStore<DependentsWarning, boolean>(false);
