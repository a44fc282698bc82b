/**
 * Keeps the open state of the add friend dialog in one shared instance.
 */
class AddFriendDialogStore {
  #isOpen = $state(false);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  open(): void {
    this.#isOpen = true;
  }

  close(): void {
    this.#isOpen = false;
  }
}

export const addFriendDialogStore = new AddFriendDialogStore();
