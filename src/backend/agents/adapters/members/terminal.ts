import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TerminalInitialPrompt } from '#backend/agents/sessions/submissions/initial-prompt-route.ts'
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { Environment } from '../agent-adapter.ts'
import type { KeyFocusReader } from '../shared/key-focus.ts'
import type { HookProcessIdentity, PreparedNativeHookRun } from './hooks.ts'

/** A program as it is about to be started. */
export interface ProgramLaunch {
  command: string
  args: readonly string[]
  env: Environment
  cwd: string
}

/**
 * The program in a terminal. Read these only from an adapter that went through `gateTerminalMembers`: what a member
 * offers may depend on the installed version.
 */
export interface TerminalMembers {
  /** A program name or path; without it, the agent doesn't run in terminals. */
  terminalCommand?: string
  terminalArgs?: readonly string[]
  terminalEnv?: Environment
  prepareTerminalEnv?: (
    env: Environment,
    logger: ScopedLogger,
    launch: TerminalEnvLaunch,
  ) => Environment | undefined | Promise<Environment | undefined>

  /**
   * Arguments that start the program in a mode, on a model, with an option. Where one of these members is absent, its
   * picker isn't offered.
   */
  terminalModeArgs?: (modeId: string) => string[]
  terminalModelArgs?: (modelId: string) => string[]
  terminalConfigArgs?: (optionId: string, value: string | boolean) => string[]
  /** The id of the option that carries the model. */
  terminalLaunchModelOptionId?: string
  terminalConfigOptionIds?: readonly string[]
  /** What the pickers offer in a terminal, where that isn't what the agent offers in a chat. */
  terminalCatalog?: Partial<ModelCatalog>
  /** What the program starts with when nothing is picked. */
  terminalKnownDefaults?: { model?: boolean; mode?: boolean; config?: boolean }
  terminalFreshLaunchPickers?: { model?: boolean; mode?: boolean }
  /** The mode of a launch is the one that the program shows, not the one that was picked. */
  terminalPinsDisplayedMode?: boolean

  /**
   * Arguments that hand over the path of a file with the first prompt; without this member, the prompt is typed. It is
   * never an argument itself: every user of the machine can read those.
   */
  terminalPromptFileArgs?: (path: string) => string[]
  /**
   * How the first prompt gets to the program. Where this is given, the prompt is typed only when `typed` is a verified
   * route; else it waits for the person.
   */
  terminalInitialPrompt?: TerminalInitialPrompt<TerminalPromptRoute>
  /** Later prompts go to the program's extension, and are typed only when that doesn't take them. */
  terminalPromptsByExtension?: boolean
  /**
   * The texts that are pasted, one after the other, to attach files. Undefined, or without this member: their paths as
   * `@"path"`.
   */
  terminalAttachmentPaste?: (files: readonly { path: string; mimeType: string }[]) => string[] | undefined
  /**
   * Finds a dialog that no hook and no status tells of, such as a first-run tip or a permission of a program without hooks.
   * Nothing is typed meanwhile: a stray Enter would answer it.
   */
  terminalKeyFocus?: KeyFocusReader
  /**
   * The program's dialogs are looked for while it draws, and not only once it is silent: it goes on drawing while it
   * asks, or has no hooks that tell.
   */
  redrawsDialogs?: boolean
  /**
   * Why the last turn has failed, by what stands above the input line. For a program that neither tells nor stores the
   * reason.
   */
  terminalShownFailure?: (screen: readonly string[]) => string | undefined
  /**
   * What must be seen before anything is typed: this program loses earlier input, however long it is silent. `line`:
   * its input line. `status`: its output says that it rests, since the line is drawn before it takes images.
   */
  terminalReadyBy?: 'line' | 'status'
  /** The keys that stop a turn, pressed one after the other; by default, one Escape. */
  terminalInterruptKeys?: readonly string[]
  /**
   * The input that clicks the stop button on this full screen, for a program that is not stopped by keys. Undefined
   * while it shows none.
   */
  terminalStopClick?: (screen: readonly string[]) => string | undefined
  /**
   * The keys that empty the input box, however many lines it has, and do nothing in an empty one; by default, one
   * Ctrl+U. For a program that puts a stopped prompt back there.
   */
  terminalClearInput?: string
  /** The program draws its status line only once it takes input. */
  terminalStatusLineTellsReady?: boolean
  /**
   * How a resting program is told of its inbox: `helper` by a hook or extension that waits at the hook server, `typed`
   * by a prompt, where the person allows that. Without it, the program is never woken.
   */
  terminalWakeRoutes?: readonly ('helper' | 'typed')[]
  /** How the program is given the workspace's MCP server; without it, a terminal has no workspace tools. */
  terminalWorkspaceMcp?: {
    /** The route by which the server reaches the program, as pages are told it. */
    route: 'args' | 'env' | 'file'
    /** `dir` is a private folder of the session, in which `files` are written. */
    launch(server: TerminalMcpServer, context: { dir: string; env: Environment; cwd: string }): TerminalLaunchAdditions
  }

  terminalSessionIdArgs?: (conversationId: string) => string[]
  terminalResumeArgs?: (conversationId: string) => string[]
  /** Arguments with which the program lets the person pick a conversation to resume. @uncalled */
  terminalInteractiveResumeArgs?: () => string[]
  terminalForkArgs?: (conversationId: string, newConversationId?: string) => string[]
  /** Undefined when the program cannot tell. */
  terminalListSessionIds?: (launch: ProgramLaunch) => Promise<string[] | undefined>
  /** Hands a conversation that runs in the background to a terminal. */
  backgroundAttach?: {
    find(conversationId: string, env: Environment): Promise<LiveSessionVerdict>
    /** Null when the list of any account cannot be read. */
    list(
      accounts: readonly { accountId: string | null; env: Environment }[],
    ): Promise<(LiveSession & { accountId: string | null })[] | null>
    attachArgs(handle: string): string[]
  }
  /**
   * Writes the program's own mark of trust, which spares its question. Only for a folder that the person trusts in
   * Orvane.
   */
  markFolderTrusted?: (env: Environment, folder: string) => Promise<{ outcome: string }>
  /**
   * What an administrator lets a launch bring along; with `refusedBy`, not even settings. Without this member,
   * anything.
   */
  readSideLoadPolicy?: (env: Environment) => Promise<{ refusedBy: string | null; hooks: boolean; plugins: boolean }>

  terminalAddDirArgs?: (folders: readonly string[]) => string[]
  terminalSystemPromptFileArgs?: (path: string) => string[]
  /** A resumed conversation needs the system prompt again. */
  terminalResumeSystemPrompt?: boolean
  terminalSettingsArgs?: (launch: TerminalSettingsLaunch) => string[]

  /** What differs in this version. Each member replaces the declared one, also when its value is undefined. */
  terminalVersionGate?: (version: string | null) => Partial<TerminalMembers>
  /** Facts that replace those on the terminal that pages get. */
  terminalCapabilities?: (version: string | null) => Record<string, unknown>
  /** Lines that are typed one after the other before the terminal is closed. */
  terminalQuitInput?: readonly string[]
  terminalSessionCost?: (conversation: {
    sessionId: string
    env: Environment
  }) => Promise<{ amount: number; currency: string } | undefined>
}

export type TerminalPromptRoute = 'file' | 'typed'

/**
 * The workspace tools as a server. Everybody on the machine can read a command line, so the token goes into a file or
 * the environment only.
 */
export interface TerminalMcpServer {
  name: string
  url: string
  /** The token for the header `Authorization: Bearer …`. */
  token: string
  /** The same server for programs that speak MCP only on standard input and output. */
  stdio: { command: string; args: string[]; env: Environment }
}

export interface TerminalLaunchAdditions {
  args?: string[]
  env?: Environment
  /** The content of files to write, by relative path with `/`. */
  files?: Record<string, string>
}

/** A conversation that a process of the program runs now. */
export interface LiveSession {
  sessionId: string
  pid: number
  cwd: string
  status: 'idle' | 'busy'
  kind: 'background' | 'interactive'
  name: string | null
  /** When the process was started, in milliseconds; 0 when unknown. */
  startedAt: number
}

export type LiveSessionVerdict = { status: 'live'; attachHandle: string } | { status: 'not-live' | 'unreadable' }

export interface TerminalEnvLaunch {
  cwd: string
  hookProcessIdentity?: HookProcessIdentity
  nativeHooks?: PreparedNativeHookRun
  /** Remembers how to recognise the launch that is finally started. */
  onHookProcessIdentity(matcher: { matches(launch: ProgramLaunch): boolean }): void
}

export interface TerminalSettingsLaunch {
  statusLineCommand?: string
  inboxWaitCommand?: string
  settings: unknown
  orgModeCap: PermissionLevel | null
  cwd: string
  env: Environment
}
