/** The badges that players can earn. Unlocked badges are stored by their id, so ids must never change. */
import type { Badge, BadgeStat, MonthDay } from './records/stats.js'

/** Icon, label and blurb. */
type Face = readonly [icon: string, label: string, blurb: string]

/**
 * One hour in milliseconds: 60 × 60 × 1000. The playtime goals are written in hours and the stat
 * is in milliseconds, so this is passed as their `goalSize`.
 */
const HOUR = 3_600_000

/** Creates a row of badges for one kind of achievement, the nearest goal first. */
function steps(
  stat: BadgeStat,
  common: Pick<Badge, 'kind' | 'unit'>,
  rows: readonly (readonly [goal: number, ...face: Face])[],
  goalSize = 1,
): Badge[] {
  // The id uses the goal as it is written in the row, before `goalSize` is applied. The row for 5
  // hours gets the id `totalPlaytimeMs-5` and the goal 5 × 3,600,000 = 18,000,000. A new
  // `goalSize` therefore leaves the ids alone, but a new number in a row makes a new id, and a
  // badge stored under the old one no longer matches. Labels, icons and blurbs can change freely.
  return rows.map(([goal, icon, label, blurb]) => ({
    id: `${stat}-${goal}`,
    icon,
    label,
    blurb,
    stat,
    goal: goal * goalSize,
    ...common,
  }))
}

/**
 * The stat’s name is the whole id, so a stat can have one hidden badge at most: a second would get
 * the same id. No goal, kind or unit is set, and the times in the blurbs are text that nothing
 * here reads.
 */
function hidden(stat: BadgeStat, [icon, label, blurb]: Face): Badge {
  return { id: stat, icon, label, blurb, stat, hidden: true }
}

/** Earned by playing between two dates of any year, including the last day. */
function season(id: string, first: MonthDay, last: MonthDay, [icon, label, blurb]: Face): Badge {
  // The id is given by the caller and not made from the dates, so the dates can move without
  // touching stored badges. A date is a month and a day: `[3, 20]` is 20 March. There is no stat
  // and no goal, so code that reads badges has to expect both to be missing.
  return { id, icon, label, blurb, season: { first, last } }
}

/**
 * Ids have to be unique across the whole list. Each stat appears in one group only, and the goals
 * within a group differ, which keeps them so. With the default `goalSize` of 1, the second streak
 * row becomes `bestStreak-7` with the goal 7. Blurbs spell their goal out in words, so a goal and
 * its blurb have to change together. Playtime is the one group of steps without a `unit`. None of
 * the seasons runs past the end of a year: winter starts on 1 December and ends on 31 December.
 */
export const BADGES: readonly Badge[] = [
  ...steps(
    'totalPlaytimeMs',
    { kind: 'time' },
    [
      [1, 'clock', 'First hour', 'An hour in the field'],
      [5, 'clock', 'Settling in', 'Five hours of play'],
      [10, 'home', 'Roof’s on', 'Ten hours of play'],
      [25, 'flame', 'By the fire', 'Twenty-five hours of play'],
      [50, 'moon', 'Long evenings', 'Fifty hours of play'],
      [100, 'star', 'Hundred hours', 'A hundred hours of play'],
      [250, 'gem', 'Deep roots', 'Two hundred and fifty hours of play'],
      [500, 'trophy', 'Old hand', 'Five hundred hours of play'],
      [1000, 'trophy', 'Pelto legend', 'A thousand hours of play'],
    ],
    HOUR,
  ),
  ...steps('bestStreak', { kind: 'days', unit: 'day' }, [
    [3, 'flame', 'Three in a row', 'Played three days running'],
    [7, 'flame', 'A whole week', 'Played seven days running'],
    [14, 'flame', 'Fortnight', 'Played fourteen days running'],
    [30, 'flame', 'A whole month', 'Played thirty days running'],
    [60, 'flame', 'Two months', 'Played sixty days running'],
    [100, 'flame', 'Hundred days', 'Played a hundred days running'],
  ]),
  ...steps('daysSinceInstall', { kind: 'days', unit: 'day' }, [
    [30, 'leaf', 'Rooted', 'Thirty days with the launcher'],
    [180, 'leaf', 'Half a year', 'A hundred and eighty days with the launcher'],
    [365, 'sun', 'All four seasons', 'A year with the launcher'],
  ]),
  ...steps('launches', { kind: 'count', unit: 'run' }, [
    [1, 'play', 'Off you go', 'Started the game for the first time'],
    [10, 'play', 'Back again', 'Started the game ten times'],
    [50, 'rocket', 'Regular', 'Started the game fifty times'],
    [100, 'rocket', 'Well-worn path', 'Started the game a hundred times'],
    [250, 'rocket', 'Once more', 'Started the game two hundred and fifty times'],
    [500, 'zap', 'Never off', 'Started the game five hundred times'],
  ]),
  ...steps('instances', { kind: 'count', unit: 'instance' }, [
    [2, 'cube', 'Two worlds', 'Keeps two instances'],
    [5, 'cube', 'Collector', 'Keeps five instances'],
    [10, 'grid', 'World keeper', 'Keeps ten instances'],
  ]),
  ...steps('mods', { kind: 'count', unit: 'mod' }, [
    [10, 'package', 'Tinkerer', 'Ten mods in one instance'],
    [25, 'package', 'Toolbox', 'Twenty-five mods in one instance'],
    [50, 'wand', 'Modder', 'Fifty mods in one instance'],
    [100, 'wand', 'Pack maker', 'A hundred mods in one instance'],
    [200, 'gem', 'It still starts', 'Two hundred mods in one instance'],
  ]),
  ...steps('servers', { kind: 'count', unit: 'server' }, [
    [1, 'server', 'Good neighbour', 'Saved a server'],
    [5, 'server', 'Well connected', 'Saved five servers'],
    [10, 'globe', 'Traveller', 'Saved ten servers'],
  ]),
  ...steps('scans', { kind: 'count', unit: 'scan' }, [
    [1, 'shield', 'Better safe', 'Scanned a mod before trusting it'],
    [10, 'shield', 'Watchful', 'Ten scans in the history'],
    [25, 'badge-check', 'Gatekeeper', 'Twenty-five scans in the history'],
  ]),
  hidden('lateSessions', ['moon', 'Night owl', 'Began to play between midnight and four']),
  hidden('earlySessions', ['sun', 'Early bird', 'Began to play before seven in the morning']),
  hidden('longSessions', ['clock', 'One more block', 'Played four hours without a break']),
  season('spring', [3, 20], [4, 30], ['leaf', 'Thaw', 'Played while the snow melted']),
  season('summer', [6, 20], [7, 31], ['sun', 'White nights', 'Played in the light of midsummer']),
  season('autumn', [9, 20], [10, 31], ['leaf', 'Ruska', 'Played while the leaves turned']),
  season('winter', [12, 1], [12, 31], ['snowflake', 'First frost', 'Played in the darkest month']),
]
