import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import type { SessionRecord } from '#common/session/record.ts'

/** An issue or a pull request. */
export interface LinkedItem {
  url?: string
  provider?: string
  kind?: 'issue' | 'pr'
}

export type RepoReference =
  | { kind: 'id'; id: string }
  | { kind: 'path'; path: string }
  | { kind: 'url'; url: string }
  | { kind: 'slug'; owner: string; name: string }

/** `start` is only ever a wish: anybody can write a link, so the person sees prompt and place and is asked. */
export interface LinkedPrompt {
  prompt?: string
  start?: boolean
}

export type DeepLinkIntent =
  | ({ target: 'task-new'; repo?: RepoReference; actionId?: string } & LinkedItem & LinkedPrompt)
  | ({ target: 'task-open'; taskId?: string } & LinkedItem)
  | ({ target: 'session-new'; taskId?: string } & LinkedItem & LinkedPrompt)
  | { target: 'session-open'; sessionId?: string }
  | { target: 'note-open'; noteId: string; section?: string; comment?: string }
  | { target: 'session-agent'; adapterId?: string; agentSessionId?: string; cwd?: string }
  | { target: 'settings-open'; settingId?: string }

export type IntentOf<Target extends DeepLinkIntent['target']> = Extract<DeepLinkIntent, { target: Target }>

export type TaskResolution =
  | { status: 'known'; taskId: string }
  | { status: 'unknown' | 'absent' }
  | { status: 'ambiguous'; taskIds: string[] }

/** A task that has only its folder gives that, with empty ids. */
export type WorktreeResolution =
  | { status: 'none' | 'ambiguous' }
  | { status: 'known'; repoId: string; worktreeId: string; worktreePath: string }

/** `urlSource`: whether the link gave the address, or it was derived from the item's. */
export interface SoughtRepo {
  url?: string
  urlSource?: 'repo' | 'item'
  owner?: string
  name?: string
}

export type RepoResolution =
  | { status: 'known'; repoId: string }
  | { status: 'absent' | 'ambiguous' }
  | ({ status: 'unknown' } & SoughtRepo)

type KnownSession = { status: 'known'; sessionId: string; taskId: string | null }

export type SessionResolution = KnownSession | { status: 'unknown' | 'absent' }

export type AgentSessionResolution =
  | KnownSession
  | { status: 'tracked'; session: SessionRecord }
  | { status: 'discovered'; session: DiscoveredConversation }
  | { status: 'unbound' | 'detection-off' | 'unknown' }

export type NoteResolution = { status: 'known'; noteId: string; taskId: string } | { status: 'unknown' | 'deleted' }

/** What an intent names in a profile's data. */
export type DeepLinkResolution =
  | ({
      target: 'task-new'
      repo: RepoResolution
      existingTaskIds: string[]
      link?: { kind: 'issue' | 'pr' | 'url'; url: string; provider: string | null; identifier: string | null }
      repoIsItemRepo?: true
      actionId?: string
    } & LinkedPrompt)
  | { target: 'task-open'; task: TaskResolution }
  | ({ target: 'session-new'; task: TaskResolution; worktree: WorktreeResolution } & LinkedPrompt)
  | { target: 'session-open'; session: SessionResolution }
  | { target: 'note-open'; note: NoteResolution; section?: string; comment?: string }
  | { target: 'session-agent'; session: AgentSessionResolution }

export type ResolutionOf<Target extends DeepLinkResolution['target']> = Extract<DeepLinkResolution, { target: Target }>
