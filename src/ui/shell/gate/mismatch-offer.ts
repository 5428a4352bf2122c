import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { CheckPhase } from '../updates/update-row.ts'

export interface MismatchOffer {
  /** The application is the one to be updated, and not the server. */
  promoteAppUpdate: boolean
  /** Putting this application's build in the place of the server's. */
  replace: 'primary' | 'secondary' | 'hidden'
}

interface MismatchSituation {
  newerServer: boolean
  /** The window may replace the server's build. */
  canAct: boolean
  /** The application finds its own updates. */
  canCheck: boolean
  check: CheckPhase
  updateInProgress: boolean
}

/** A newer server is no reason to go back: its build is replaced only where this application can't become newer. */
export function mismatchOffer(situation: MismatchSituation): MismatchOffer {
  const { newerServer, canAct, canCheck, check, updateInProgress } = situation
  if (!newerServer) return { promoteAppUpdate: false, replace: 'hidden' }
  if (!canCheck) return { promoteAppUpdate: false, replace: canAct ? 'primary' : 'hidden' }
  if (!canAct || updateInProgress) return { promoteAppUpdate: true, replace: 'hidden' }
  if (check === 'up-to-date') return { promoteAppUpdate: false, replace: 'primary' }
  const hasFailed = check === 'failed' || check === 'download-failed'
  return { promoteAppUpdate: true, replace: hasFailed ? 'secondary' : 'hidden' }
}

export function mismatchHeading(
  serverNewer: boolean,
  { promoteAppUpdate, replace }: MismatchOffer,
): { title: PlainMessageKey; subtitle?: PlainMessageKey } {
  const title = serverNewer ? 'auth.gate.error.serverNewerTitle' : 'auth.gate.error.differentVersionTitle'
  if (replace === 'primary') return { title, subtitle: 'auth.gate.error.serverNewerReplaceSubtitle' }
  if (!promoteAppUpdate) return { title }
  if (serverNewer) return { title, subtitle: 'auth.gate.error.serverNewerSubtitle' }
  return {
    title,
    subtitle:
      replace === 'secondary'
        ? 'auth.gate.error.differentVersionReplaceSubtitle'
        : 'auth.gate.error.differentVersionSubtitle',
  }
}
