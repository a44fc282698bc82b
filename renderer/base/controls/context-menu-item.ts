import type { LucideIcon } from '@lucide/svelte';

export interface ContextMenuItem {
  icon: LucideIcon;
  label: string;
  onChoose: () => void;
  /** The item deletes something. */
  isDanger?: boolean;
  /** Why the item can't be chosen now. */
  obstacle?: string | undefined;
}
