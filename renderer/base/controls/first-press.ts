/**
 * For what comes under the pointer as soon as a button is pressed: the second press of a double click
 * was meant for that button.
 */
export function firstPress(act: () => void): (event: MouseEvent) => void {
  return ({ detail }) => {
    if (detail < 2) act();
  };
}
