import type { LucideIcon } from '@lucide/svelte';

/** One entry in the side list of a dialog that shows one section at a time. */
export interface DialogSection {
  id: string;
  name: () => string;
  description: () => string;
  icon: LucideIcon;
}
