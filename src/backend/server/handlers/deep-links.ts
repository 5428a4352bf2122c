/*
 * Turns the intent of a deep link into what it stands for here. `checked` parses the intent by the
 * schema of its target, and the result goes to `resolveDeepLinkTarget` with the database, git and
 * a small port for the sessions of agents. That port is built once for the set of handlers and
 * asks two sources: discovered sessions and followed ones.
 */
import { z } from 'zod'
import { resolveDeepLinkTarget, type DeepLinkServices } from '#backend/links/resolve-deep-link.ts'
import type { BackendServices } from '../services.ts'
import { checked, id } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

const text = z.string().optional()
const item = { url: text, provider: text, kind: z.enum(['issue', 'pr']).optional() }
const prompt = { prompt: text, start: z.boolean().optional() }

const repo = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('id'), id }),
  z.object({ kind: z.literal('path'), path: z.string().min(1) }),
  z.object({ kind: z.literal('url'), url: z.string() }),
  z.object({ kind: z.literal('slug'), owner: z.string(), name: z.string() }),
])

/**
 * `target` picks the one object that the rest is checked against. A target that is not listed is
 * refused with the message at the end.
 */
const intent = z.discriminatedUnion(
  'target',
  [
    z.object({ target: z.literal('task-new'), repo: repo.optional(), actionId: text, ...item, ...prompt }),
    z.object({ target: z.literal('task-open'), taskId: text, ...item }),
    z.object({ target: z.literal('session-new'), taskId: text, ...item, ...prompt }),
    z.object({ target: z.literal('session-open'), sessionId: text }),
    z.object({ target: z.literal('note-open'), noteId: id, section: text, comment: text }),
    z.object({ target: z.literal('session-agent'), adapterId: text, agentSessionId: text, cwd: text }),
    z.object({ target: z.literal('settings-open'), settingId: text }),
  ],
  'unreachable deep-link target',
)

export function createDeepLinkHandlers({ db, git, observing }: Pick<BackendServices, 'db' | 'git' | 'observing'>) {
  const { discovery, external } = observing
  const agent: DeepLinkServices['agent'] = {
    findDiscoveredSession: (...sought) => discovery.findDiscoveredSession(...sought),
    // A detached session counts as not followed, so it gives undefined just as an unknown one
    // does.
    findFollowedSession(adapterId, conversationId) {
      const session = external.getExternalSession(adapterId, conversationId)
      return session && !session.detached ? external.recordOf(session) : undefined
    },
  }
  return {
    resolveDeepLink: checked([intent], (given) => resolveDeepLinkTarget({ db, git, agent }, given)),
  } satisfies HandlerSet<'app'>
}
