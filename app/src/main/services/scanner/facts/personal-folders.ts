/**
 * The player's own folders. A path in them begins with the name of the setting that has the home folder, such as
 * `user.home/Documents`.
 */

/** What code must contain to get there: the names of the settings, or the root of a drive. */
export const HOME_SETTING = /^(?:user\.home|USERPROFILE|HOME|[A-Z]?:\\)$/
/** Anywhere in the home folder. */
export const IN_HOME = /^(?:user\.home|USERPROFILE|HOME)(?:\/|$)/

const PERSONAL =
  /^(?:(?:user\.home|USERPROFILE|HOME)(?:\/(?:Desktop|Documents|Downloads|Music|OneDrive|Pictures|Videos))?|[A-Z]?:|)[\\/]*$/

/** Whether a folder is full of the player's own files, and not one that a program has made for itself. */
export function isPersonal(folder: string | undefined): boolean {
  return folder !== undefined && PERSONAL.test(folder)
}
