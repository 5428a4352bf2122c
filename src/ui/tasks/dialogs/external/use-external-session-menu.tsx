/*
 * Puts together the menu for a task's sessions that run elsewhere, and the dialog that goes with
 * it. Forking and continuing both go through one adoption state, which the dialog reads too, so a
 * caller has to render `dialog` along with the menus.
 */
import { GitFork } from 'lucide-react'
import type { ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { ContinueHereConfirm, useExternalAdoption } from './external-adoption.tsx'
import { runsElsewhere } from './external-conversations.ts'
import { useExternalMenu } from './use-external-menu.ts'

/**
 * One constant array, so that the sessions keep their identity between renders while there is no
 * data yet.
 */
const noSessions: readonly SessionRecord[] = []

/** What can be done with a task's sessions that run outside of Orvane, besides reading them. */
export function useExternalSessionMenu(): { menuOf: (session: SessionRecord) => MenuSection[]; dialog: ReactNode } {
  const t = useTranslation()
  const { data: sessions = noSessions } = useAgentSessions(runsElsewhere)
  const adoption = useExternalAdoption(sessions)
  const externalMenu = useExternalMenu()
  return {
    menuOf(session) {
      const { id } = session
      const fork: MenuSection = {
        id: 'fork',
        items: [
          {
            id: 'fork-here',
            type: 'action',
            label: t('agent.externalView.fork'),
            icon: GitFork,
            onSelect: () => adoption.fork(id),
          },
        ],
      }
      // The session is passed as a live target, and a pending adoption marks the move as pending
      // in each session's menu.
      const sections = externalMenu(
        { kind: 'live', session },
        { movePending: adoption.isPending, onContinueInTask: () => adoption.continueHere(id) },
      )
      // A session's own menu has a section to copy from, too.
      return [fork, ...sections.map((section) => ({ ...section, id: `external-${section.id}` }))]
    },
    dialog: <ContinueHereConfirm adoption={adoption} />,
  }
}
