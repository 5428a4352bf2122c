/** What the choice settings accept, in the order in which the settings pages offer it. */

export const themeModes = ['system', 'light', 'dark'] as const
export const diffStyles = ['unified', 'split'] as const

export const tabStyles = ['rounded', 'folder'] as const
export const tabPlacements = ['row', 'side'] as const
export const railSizes = ['compact', 'large'] as const

/** `end` follows an agent's answer, `reader` stays where the user reads. */
export const autoscrollModes = ['end', 'reader'] as const
export const transcriptWidths = ['narrow', 'wide', 'full'] as const
/** `mod-enter` is Command+Enter on macOS and Control+Enter elsewhere. */
export const sendKeys = ['enter', 'mod-enter'] as const

/** How long an agent may be idle before it is put to sleep, in milliseconds; null for never. */
export const idleSleepMs = {
  '15m': 15 * 60_000,
  '30m': 30 * 60_000,
  '1h': 60 * 60_000,
  '4h': 4 * 60 * 60_000,
  never: null,
} as const
export type IdleSleep = keyof typeof idleSleepMs

/** What happens to a session whose account reaches its usage limit. */
export const limitFallbackModes = ['wait', 'ask', 'automatic'] as const
/** How an agent runs: as a chat over the Agent Client Protocol, or as its own program in a terminal. */
export const sessionStrategies = ['acp', 'terminal'] as const
export const startingAgents = ['last-used', 'default'] as const

/** Where a new task works: in a worktree of its own, or in the repository's folder on a new or its current branch. */
export const workingCopyModes = ['worktree', 'new-branch', 'current-branch'] as const
export const newTaskPanelPlacements = ['beside-focused', 'first', 'last'] as const
export const taskOpenTargets = ['auto', 'task-page', 'panel'] as const
export const previewAutoOpenModes = ['always', 'changes', 'never'] as const

export const insightsRetentionDays = [30, 90, 180, 365, 730] as const
export const maxWorktreeIdleDays = 365

/** The editors that the desktop shell knows how to find and start. */
export const editorIds = [
  'vscode',
  'vscode-insiders',
  'vscodium',
  'cursor',
  'windsurf',
  'zed',
  'sublime-text',
  'nova',
  'xcode',
  'android-studio',
  'intellij-idea',
  'webstorm',
  'phpstorm',
  'pycharm',
  'rubymine',
  'goland',
  'clion',
  'rider',
  'rustrover',
] as const

/** Stands for the operating system's default application, in places where an editor could be named too. */
export const defaultApp = 'default-app'
