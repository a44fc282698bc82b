/**
 * For a button that takes the place of another one as soon as that is pressed: the second press of a
 * double click was meant for the other.
 */
export function firstPress(act: () => void): (event: MouseEvent) => void {
  return ({ detail }) => {
    if (detail < 2) act();
  };
}
