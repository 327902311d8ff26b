/**
 * A page function, as text, that checks whether an element has stopped moving. Comparing positions isn't
 * enough, because an animation may show its first frame for a while before it begins.
 */
export const STANDS_STILL = `element => !document.getAnimations().some(
  ({ effect, playState, timeline, transitionProperty }) =>
    playState === 'running' && timeline === document.timeline &&
    effect.getTiming().iterations !== Infinity && effect.target?.contains(element) &&
    !/color|opacity|shadow|filter/.test(transitionProperty))`
