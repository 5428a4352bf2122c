/*
 * Builds the tray's menu as plain items from the content, the actions and a translator. From top
 * to bottom come the status, the waiting tasks, the way to open the app, the windows or profiles,
 * and the ways to quit. Nothing is kept between two calls, so changed content needs a new menu.
 * Texts that come from outside the translations pass through `toMenuLabel` first.
 */
import { showHidden } from '#common/text/hidden-characters.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { MenuItem } from '#platform/shell.ts'
import type { TrayProfile } from '../profiles/window-list.ts'
import { drawReasonIcon } from './tray-pictures.ts'
import type { WaitingRow } from './waiting-tasks.ts'

export interface TrayWindow {
  /**
   * Not shown in the menu. The tray compares contents as JSON, which drops functions; the id makes
   * it notice that a window with the same label is another one, and replace the old `focus`.
   */
  id: number
  label: string
  focused: boolean
  focus: () => void
}

/** What the menu can do. Whatever is null is not offered. */
export interface TrayActions {
  open: () => void
  newWindow: () => void
  openNeedsYou: (row: WaitingRow) => void
  quit: () => void
  quitAndEndSessions: (() => void) | null
  openProfile: (profileId: string) => void
  newProfileWindow: (profileId: string) => void
  quitProfile: (profileId: string) => void
}

export interface TrayContent {
  toolTip: string
  /** Heads the menu. */
  status: string
  needsYou: readonly WaitingRow[]
  windows: readonly TrayWindow[]
  profiles: readonly TrayProfile[]
}

/** The tray's menu shows so many tasks at once; the others follow in a menu of their own. */
const directRows = 10
/**
 * Counted in UTF-16 units, with the ellipsis included.
 */
const maxLabelLength = 60
const separator: MenuItem = { type: 'separator' }

export function buildTrayMenu(
  { status, needsYou, windows, profiles }: Omit<TrayContent, 'toolTip'>,
  actions: TrayActions,
  translate: Translator,
): MenuItem[] {
  // The default profile has the id null. If it is the sole one, `others` is empty and the menu
  // shows a plain list of windows instead of profiles.
  const others = profiles.filter(({ id }) => id !== null)
  const windowsItem = (label: string) => ({ label, submenu: listWindows(windows, actions, translate) })
  // The default profile doesn't count here: quitting is worded for all profiles once a further one
  // runs.
  const isOtherRunning = others.some(({ running }) => running)
  return [
    { label: status, enabled: false },
    ...listNeedsYou(needsYou, actions, translate),
    separator,
    { label: translate('tray.open', { appName: 'Orvane' }), click: actions.open },
    ...(others.length > 0
      ? [
          separator,
          ...profiles.map((profile) =>
            profile.id === null
              ? windowsItem(toMenuLabel(profile.name))
              : profileTrayItem({ ...profile, id: profile.id }, actions, translate),
          ),
        ]
      : [windowsItem(translate('tray.windows'))]),
    separator,
    { label: translate(isOtherRunning ? 'tray.quitAll' : 'tray.quit'), click: actions.quit },
    ...(actions.quitAndEndSessions
      ? [{ label: translate('tray.quitAndEndSessions'), click: actions.quitAndEndSessions }]
      : []),
  ]
}

function listNeedsYou(rows: readonly WaitingRow[], actions: TrayActions, translate: Translator): MenuItem[] {
  // Items are made before the split, so a row in the submenu looks and acts like a direct one. Of
  // 12 rows, 10 stand in the menu and 2 under "more".
  const items = rows.map((row) => ({
    label: toMenuLabel(row.word ? translate('tray.row', { title: row.title, word: row.word }) : row.title),
    icon: drawReasonIcon(row.reason),
    // Hands on the whole row, because the action also needs its machine and session.
    click: () => actions.openNeedsYou(row),
  }))
  const rest = items.slice(directRows)
  return [
    ...items.slice(0, directRows),
    ...(rest.length > 0 ? [{ label: translate('tray.more', { count: rest.length }), submenu: rest }] : []),
  ]
}

function listWindows(windows: readonly TrayWindow[], actions: TrayActions, translate: Translator): MenuItem[] {
  return [{ label: translate('appMenu.file.newWindow'), click: actions.newWindow }, ...toWindowItems(windows)]
}

export function profileTrayItem(
  { id, name, running, windows = [] }: TrayProfile & { id: string },
  actions: Pick<TrayActions, 'openProfile' | 'newProfileWindow' | 'quitProfile'>,
  translate: Translator,
): MenuItem {
  const { openProfile, newProfileWindow, quitProfile } = actions
  const newWindow = translate('appMenu.file.newWindow')
  // Shortened before it goes into the longer texts below, so the name is cut and not the words
  // around it. Those labels can therefore exceed the limit.
  const label = toMenuLabel(name)
  // A profile at rest has no instance to ask for a window, so the same words start the profile
  // here. It gets no item to quit either.
  if (!running) return { label, submenu: [{ label: newWindow, click: () => openProfile(id) }] }
  return {
    label: translate('tray.profileRunning', { name: label }),
    submenu: [
      { label: newWindow, click: () => newProfileWindow(id) },
      ...toWindowItems(windows),
      separator,
      { label: translate('tray.quitProfile', { name: label }), click: () => quitProfile(id) },
    ],
  }
}

/**
 * The separator belongs to the list, so that a profile without windows leaves no stray line
 * behind.
 */
const toWindowItems = (windows: readonly TrayWindow[]): MenuItem[] =>
  windows.length === 0
    ? []
    : [
        separator,
        ...windows.map(({ label, focused, focus }): MenuItem => ({
          type: 'radio',
          label: toMenuLabel(label),
          checked: focused,
          click: focus,
        })),
      ]

/** A text as one line, short enough for a menu. */
export function toMenuLabel(text: string): string {
  // Line breaks and tabs become single spaces before `showHidden` runs, and the length is measured
  // on its result.
  const line = showHidden(text.replace(/\s+/g, ' ').trim())
  // A line of 61 units keeps 59 and gets the ellipsis, which makes 60. The cut can split a
  // surrogate pair; `toWellFormed` replaces the half that is left.
  return line.length <= maxLabelLength ? line : `${line.slice(0, maxLabelLength - 1).toWellFormed()}…`
}
