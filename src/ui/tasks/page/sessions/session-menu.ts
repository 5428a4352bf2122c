/*
 * Builds the menu of a session as three sections in a fixed order: what is done with it, what is
 * copied from it, what removes it. The session record decides which entries there are, and
 * choosing one only calls back into the functions handed in. An entry that doesn't apply is
 * written as `condition && {…}`, so `entriesOf` gets a falsy value in its place. For an external
 * session that leaves the two copying entries, and continuing as another account where its
 * callback is given.
 */
import { Archive, Copy, Link, MessageSquarePlus, Pencil, Square, Trash2, UserRound } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { AccountRow } from '#ui/work/agents/use-account-data.ts'
import { isAtRest } from '#ui/session/view/cards/facts-of-session.ts'
import { entriesOf, type MenuSection } from '#ui/work/menus/menu-section.ts'

export interface SessionMenuCallbacks {
  onRename: (session: SessionRecord) => void
  onCopyConversation: (session: SessionRecord) => void
  onNewFromSource: (session: SessionRecord) => void
  /** Nothing for a session whose agent has no other account. */
  onContinueAs: ((row: AccountRow) => void) | undefined
  onStop: (session: SessionRecord) => void
  onArchive: (session: SessionRecord) => void
  onDelete: (session: SessionRecord) => void
  /** The address of the session's page. */
  linkTo: (session: SessionRecord) => string
}

/** A program in a terminal names its conversation itself. */
export const canRenameSession = ({ external, strategy }: SessionRecord): boolean => !external && strategy !== 'terminal'

/** What can be done with a session, wherever it is named. Another program's conversation is only ours to read. */
export function sessionMenuSections(t: Translator, session: SessionRecord, on: SessionMenuCallbacks): MenuSection[] {
  // Renaming goes by its own, stricter test. A session of ours in a terminal has no rename entry,
  // yet it can be archived and deleted.
  const isOurs = !session.external
  return [
    {
      id: 'session',
      items: entriesOf(
        canRenameSession(session) && {
          id: 'rename-session',
          type: 'action',
          label: t('taskDetail.action.renameSession'),
          icon: Pencil,
          handsOffFocus: true,
          onSelect: () => on.onRename(session),
        },
        isOurs && {
          id: 'new-session-from',
          type: 'action',
          label: t('taskDetail.action.newSessionFrom'),
          icon: MessageSquarePlus,
          handsOffFocus: true,
          onSelect: () => on.onNewFromSource(session),
        },
        on.onContinueAs && {
          id: 'continue-as',
          type: 'submenu',
          label: t('session.continueAs.title'),
          icon: UserRound,
          content: { kind: 'continue-as', session, onPick: on.onContinueAs },
        },
        isOurs &&
          !isAtRest(session) && {
            id: 'stop-session',
            type: 'action',
            label: t('taskDetail.action.stopSession'),
            icon: Square,
            disabled: session.stopping === true,
            // The entry is there only while the session is not at rest, and is marked disabled
            // once a stop is under way. `=== true` lets a missing `stopping` count as not
            // stopping.
            onSelect: () => on.onStop(session),
          },
      ),
    },
    {
      id: 'copy',
      items: entriesOf(
        {
          id: 'copy-conversation',
          type: 'action',
          label: t('taskDetail.action.copyConversation'),
          icon: Copy,
          handsOffFocus: true,
          onSelect: () => on.onCopyConversation(session),
        },
        {
          id: 'copy-session-link',
          type: 'copy',
          label: t('common.copyLink'),
          icon: Link,
          // A function, so the address is worked out when the text is asked for and not each time
          // the menu is built.
          text: () => on.linkTo(session),
        },
      ),
    },
    {
      id: 'remove',
      items: entriesOf(
        isOurs && {
          id: 'archive-session',
          type: 'action',
          label: t('taskDetail.action.archiveSession'),
          icon: Archive,
          disabled: session.stopping === true,
          // Archiving waits for a stop that is under way, whereas deleting below has no such
          // condition.
          onSelect: () => on.onArchive(session),
        },
        isOurs && {
          id: 'delete-session',
          type: 'action',
          label: t('session.action.deleteSession'),
          icon: Trash2,
          variant: 'destructive',
          handsOffFocus: true,
          onSelect: () => on.onDelete(session),
        },
      ),
    },
  ]
}
