import type { BrowserHostReport, PageOperationResult } from '#common/browser/operations.ts'
import type { BaseCandidate } from '#common/git/branch-sync.ts'
import type { AnswerReceipt, SettingApplyOutcome, UiDecision } from '#common/page-requests/page-requests.ts'
import type { WelcomeState } from '#common/settings/welcome-state.ts'
import type { GalleryEntry, ThemeInstallResult, ThemeListing } from '#common/themes/theme-listing.ts'
import type { ActionChange, ActionEdit } from '#contract/prompts/actions.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import type { DirectoryListing, FileLocation, FolderSearchHit } from '../directories.ts'
import type { EditorPosition, HostCapabilities, InstalledEditor, SystemNotification } from '../host.ts'

/** The machine that the back end runs on: its files, its desktop, its themes and its logs. */
export interface HostSignatures {
  /** Answers the new folder's path. */
  'app.createDirectory': (parentPath: string, name: string) => string
  /** A relative path starts at `baseDir`. */
  'app.locateFile': (path: string, baseDir?: string) => FileLocation
  'app.locateFileForPreview': (path: string) => FileLocation
  'app.openHtmlPreview': (
    path: string,
  ) => { status: 'ok'; capability: string; fileName: string } | { status: 'refused' | 'missing' }
  /** Answers where the back end can read a file of the caller's desktop. */
  'app.resolveDesktopPath': (path: string) => string | null
  /** `rootPath` is the path of a known repository, worktree or folder. */
  'app.listRootDir': (rootPath: string, relPath?: string | null) => DirectoryListing
  'app.searchRootFiles': (rootPath: string, query: string | null) => FolderSearchHit[]
  /** Lists the folder in which the session's agent works, even when it is no repository. */
  'agent.listSessionDir': (sessionId: string, relPath?: string | null) => DirectoryListing
  'agent.searchSessionFiles': (sessionId: string, query: string | null) => FolderSearchHit[]
  /** Searches the folder that belongs to the task itself. */
  'agent.searchTaskFolderFiles': (taskId: string, query: string | null) => FolderSearchHit[]

  'app.getInstalledEditors': () => InstalledEditor[]
  'app.openInEditor': (editorId: string, folderPath: string, position?: EditorPosition) => void
  'app.openInFileManager': (folderPath: string) => void
  'app.openInTerminal': (folderPath: string) => void
  'app.revealInFileManager': (filePath: string) => void
  'app.openFileWithDefaultApp': (filePath: string) => void
  'app.showSystemNotification': (input: SystemNotification) => { shown: boolean }
  'app.getHostCapabilities': () => HostCapabilities
  /** Reports the name by which the caller's desktop knows this machine. */
  'app.reportDesktopLinkHost': (host: string) => void
  /** `legacyProjection` is what this back end held before. */
  'app.mergeOnboardingHostProjection': (projection: WelcomeState) => {
    daemonId: string
    projectionAccepted: boolean
    legacyProjection: WelcomeState
  }
  /** The logs as a ZIP file. */
  'app.packageLogs': () => { base64: string }

  'app.ackSettingApply': (requestId: string, outcome: SettingApplyOutcome) => AnswerReceipt
  'app.reportBrowserHost': (report: BrowserHostReport) => void
  'app.answerBrowserRequest': (requestId: string, answer: PageOperationResult) => AnswerReceipt
  'app.claimUiRequest': (requestId: string, decision: UiDecision) => AnswerReceipt
  /** Changes the built-in or custom action with that id, or adds it. */
  'app.saveAction': (action: PromptPreset) => { changes: ActionChange[] }
  'app.mutateActions': (edit: ActionEdit) => { changes: ActionChange[] }

  'app.listUserThemes': () => ThemeListing
  'app.rescanUserThemes': () => ThemeListing
  'app.readUserThemeFile': (file: string) => string
  'app.ensureThemesFolder': () => string
  'app.trashUserThemeFile': (file: string) => void
  'app.getThemeGallery': (options?: { forceRefresh?: boolean }) => GalleryEntry[]
  'app.installGalleryTheme': (slug: string, options?: { replace?: boolean }) => ThemeInstallResult

  /** Whether agents can outlive the back end on this machine. */
  'agent.getOrbiterAvailability': () => { available: true } | { available: false; reason: string }
  'sync.baseCandidates': (repoPath: string) => BaseCandidate[]
}
