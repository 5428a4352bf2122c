/*
 * Draws the button and menu through which a person reaches the sessions of a task, its archived
 * sessions and the conversations that other programs held in the same places. The picker keeps no
 * choice of its own: the shown session comes in as an id, and each pick goes out through a
 * callback. Archived sessions open in a dialog, whose open state is the only state held here.
 * Conversations sit in a submenu with its own component, which does the looking and cuts the list
 * to what a menu can hold.
 */
import { Archive, ChevronsUpDown, MessagesSquare } from 'lucide-react'
import { useRef, useState } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { settings } from '#contract/settings/values.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useExternalConversations, type ListedExternal } from '#ui/tasks/dialogs/external/external-conversations.ts'
import { SessionStatusDot } from '#ui/tasks/page/rail/session-status-dot.tsx'
import { ArchivedSessionsDialog } from '#ui/tasks/page/sessions/archived-sessions-dialog.tsx'
import styles from './session-tabs.module.css'

interface SessionPickerProps {
  sessions: readonly SessionRecord[]
  shownId: string | undefined
  archived: readonly ArchivedSession[]
  /** Where other programs can have held conversations about the task. */
  hostPaths: readonly string[]
  /**
   * Gets only sessions from the radio list. Archived ones and conversations have callbacks of
   * their own, because each kind is opened under a different tab id.
   */
  onOpen: (session: SessionRecord) => void
  onOpenArchived: (session: ArchivedSession) => void
  onOpenConversation: (conversation: ListedExternal) => void
  /** Shows them all where they can be searched. */
  onOpenAllConversations: () => void
  onRestore: (sessionId: string) => void
}

/** Leads to every session of a task. Nothing where there is but the shown one. */
export function SessionPicker(props: SessionPickerProps) {
  const { sessions, shownId, archived, hostPaths, onOpen, onOpenArchived, onRestore } = props
  const t = useTranslation()
  // Handed to the dialog as its opener, since the menu item that opened the dialog belongs to a
  // menu that is closed by then.
  const trigger = useRef<HTMLButtonElement>(null)
  const [showsArchived, setShowsArchived] = useState(false)
  const { value: findsConversations } = useAppSetting(settings['agents.external-sessions'].key)
  // Conversations count only when the setting is exactly true, so a value that is not there yet
  // reads as off. Without host paths there is nowhere to look, and the submenu would have nothing
  // to offer.
  const hasOthers = archived.length > 0 || (findsConversations === true && hostPaths.length > 0)
  // One session alone gives no choice, but one session with an archived one does. The return has
  // to stay below the hooks above, as React needs them to run in the same order on each render.
  if (sessions.length < 2 && !hasOthers) return null
  // Counts from 1, with 0 for not found: the second of three sessions gives index 2 and count 3.
  // An undefined shownId, or one that is not in the list, gives -1 + 1 = 0, and the label falls
  // back to the general one.
  const index = sessions.findIndex(({ id }) => id === shownId) + 1
  const label =
    index > 0 ? t('dashboard.panels.sessions', { index, count: sessions.length }) : t('taskPreview.sessions')
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton ref={trigger} size="xs" label={label}>
            <ChevronsUpDown aria-hidden />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuRadioGroup value={shownId ?? ''}>
            {sessions.map((session) => (
              <DropdownMenuRadioItem key={session.id} value={session.id} onSelect={() => onOpen(session)}>
                <SessionStatusDot session={session} />
                {session.label}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
          {hasOthers && sessions.length > 0 && <DropdownMenuSeparator />}
          {archived.length > 0 && (
            <DropdownMenuItem onSelect={() => setShowsArchived(true)}>
              <Archive aria-hidden className={iconClass()} />
              {t('taskDetail.rail.archivedSessions', { count: archived.length })}
            </DropdownMenuItem>
          )}
          {findsConversations === true && hostPaths.length > 0 && (
            <DropdownMenuSub>
              <DropdownMenuSubTrigger>
                <MessagesSquare aria-hidden className={iconClass()} />
                {t('dashboard.panels.otherPrograms')}
              </DropdownMenuSubTrigger>
              <DropdownMenuSubContent>
                <ConversationItems
                  hostPaths={hostPaths}
                  onOpen={props.onOpenConversation}
                  onOpenAll={props.onOpenAllConversations}
                />
              </DropdownMenuSubContent>
            </DropdownMenuSub>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      {showsArchived && (
        <ArchivedSessionsDialog
          sessions={archived}
          opener={trigger}
          onOpen={(id) => {
            // The dialog hands back an id only, while the callback needs the whole session. If the
            // session has left the list in the meantime, nothing is opened.
            const session = archived.find(({ sessionId }) => sessionId === id)
            if (session) onOpenArchived(session)
          }}
          onRestore={onRestore}
          onClose={() => setShowsArchived(false)}
        />
      )}
    </>
  )
}

/** As many as a menu can hold; the task's own page can search all. */
const mostConversations = 20

/** The conversations of other programs. They are looked for only while somebody wants to see them. */
function ConversationItems({
  hostPaths,
  onOpen,
  onOpenAll,
}: {
  hostPaths: readonly string[]
  onOpen: (conversation: ListedExternal) => void
  onOpenAll: () => void
}) {
  const t = useTranslation()
  const now = useNow()
  // The hook runs when this component mounts, which is why it is called here and not in the
  // picker: there it would run for each picker on the page, with its menu closed.
  const { conversations, error, isSettled } = useExternalConversations(hostPaths)
  // The one disabled item stands for three cases: still looking, failed, or nothing there. An
  // error is told only once the search has settled and only while the list is empty; as soon as
  // there are conversations, they are shown instead.
  if (conversations.length === 0) {
    return (
      <DropdownMenuItem disabled>
        {isSettled ? (error?.message ?? t('continueExternal.empty')) : t('continueExternal.looking')}
      </DropdownMenuItem>
    )
  }
  const items = conversations.slice(0, mostConversations).map((conversation) => {
    const { key, title, agentName, lastActiveAt } = conversation
    // A time of 0 or less counts as unknown and leaves false here, which the filter below drops
    // together with an empty agent name. So the line reads "agent · age", or just the one part
    // that is known, without a stray dot.
    const age = lastActiveAt > 0 && messageAgeText(t, new Date(lastActiveAt).toISOString(), now)
    return (
      <DropdownMenuItem key={key} onSelect={() => onOpen(conversation)}>
        {title ?? t('continueExternal.untitled')}
        <span className={styles.age}>{[agentName, age].filter(Boolean).join(' · ')}</span>
      </DropdownMenuItem>
    )
  })
  // Counted from what was really cut: 23 conversations give 20 items and 3 others, while 20 or
  // fewer give 0 and neither the separator nor the last item.
  const others = conversations.length - items.length
  return (
    <>
      {items}
      {others > 0 && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem handsOffFocus onSelect={onOpenAll}>
            {t('dashboard.panels.moreConversations', { count: others })}
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}
