/**
 * A function of the page, as text: whether nothing moves an element any more. An animation that is about to
 * begin holds its first picture for some frames, so comparing places is not enough.
 */
export const STANDS_STILL = `element => !document.getAnimations().some(
  ({ effect, playState, timeline, transitionProperty }) =>
    playState === 'running' && timeline === document.timeline &&
    effect.getTiming().iterations !== Infinity && effect.target?.contains(element) &&
    !/color|opacity|shadow|filter/.test(transitionProperty))`
