const reducedMotion = window.matchMedia?.('(prefers-reduced-motion: reduce)');

/** Also true in performance mode. */
export function isMotionReduced(): boolean {
  return (
    document.documentElement.classList.contains('performance') || reducedMotion?.matches === true
  );
}

/**
 * Makes animations started by scripts, component transitions among them, end at once while the
 * window is in performance mode or the user prefers less motion. Style animations follow the
 * rules in `theme.css`.
 */
export function shortenScriptAnimations(): void {
  const animate = Element.prototype.animate;
  if (!animate) return;
  Element.prototype.animate = function (keyframes, options) {
    if (!isMotionReduced() || options === undefined) return animate.call(this, keyframes, options);
    const shortened = typeof options === 'number' ? 0 : { ...options, duration: 0 };
    return animate.call(this, keyframes, shortened);
  };
}
