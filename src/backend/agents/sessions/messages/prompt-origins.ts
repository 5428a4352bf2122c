import type { SessionOrigin } from '#common/records/session-origin.ts'

/** Whether two prompts come from the same place, so that they may go to the agent together. */
export function sameOrigin(a: SessionOrigin | undefined, b: SessionOrigin | undefined): boolean {
  return placeOf(a) === placeOf(b)
}

/** Leaves out what only describes the place. */
function placeOf(origin: SessionOrigin | undefined): string {
  switch (origin?.kind) {
    case undefined:
      return ''
    case 'session':
      return JSON.stringify(['session', origin.sessionId, origin.taskId, origin.via])
    case 'automation':
      return JSON.stringify(['automation', origin.runId, origin.phase])
    case 'subagent':
      return JSON.stringify(['subagent', origin.toolCallId, origin.action])
    case 'orvane':
      return JSON.stringify(['orvane', origin.reason])
  }
}
