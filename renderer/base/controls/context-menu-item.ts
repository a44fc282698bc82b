import type { LucideIcon } from '@lucide/svelte';

export interface ContextMenuItem {
  icon: LucideIcon;
  label: string;
  onChoose: () => void;
  /** It deletes something. */
  isDanger?: boolean;
  /** Why it can't be chosen now. */
  obstacle?: string | undefined;
}
