/*
 * Shows a side panel with two tabs, a chat and a terminal, which floats above the page, is docked
 * beside it, or covers it in the compact layout. Which tab and chat are shown is shared state
 * outside the components: buttons and menus change it through functions such as `openAskOrvane`,
 * and the panel renders what results. `usePanelChat` turns the chat's id into a target, and
 * `ChatContent` has one view for each kind of target. The hooks further down decide when the panel
 * closes by itself and where the focus goes then.
 */
import {
  Archive,
  ChevronDown,
  MessageCircle,
  PanelRight,
  Plus,
  SquareArrowOutUpRight,
  SquareTerminal,
  X,
} from 'lucide-react'
import { useRouter, useRouterState } from '@tanstack/react-router'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import {
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuTrigger,
} from '#ui/components/menus/context-menu.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { HiddenScope } from '#ui/components/panes/hidden-scope.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconToggleButton, ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useLayerHandler } from '#ui/components/primitives/layers/use-layer-handler.ts'
import { isWritingOutside } from '#ui/components/primitives/layers/writing-place.ts'
import {
  askOrvaneDraft,
  changeAssistantPanel,
  closeAskOrvane,
  leaveChat,
  openAskOrvane,
  showStartedChat,
  useAssistantPanel,
  type PanelTab,
} from '#ui/foundation/assistant-panel.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { moveDraft } from '#ui/session/composer/drafts/move-draft.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { useArchivedPanelChats } from '#ui/session/data/roster.ts'
import { signInAttemptOf, useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { mayEndWork, useArchiveSession, useRestoreArchivedSession } from '#ui/session/view/actions/lifecycle.ts'
import { SessionPaneContext, type SessionPane } from '#ui/session/view/session-pane.ts'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { useContinuationAsTask } from '#ui/tasks/composer/launcher/use-continuation-as-task.ts'
import styles from './assistant.module.css'
import { NewChat, type ChatContinuation } from './new-chat.tsx'
import { useReportPanelLocation } from './panel-location.ts'
import { PanelTerminal } from './panel-terminal.tsx'
import type { PanelChatTarget } from './resolve-panel-chat.ts'
import { usePanelChat } from './use-panel-chat.ts'

const closesOutsideKey = 'askOrvane.closeOnOutside'

/** What stands above the page and belongs to the panel, such as its menus. */
const ownLayers =
  '[data-assistant-panel], [data-radix-popper-content-wrapper], [role="dialog"], [role="alertdialog"], [data-sonner-toaster]'

/** A chat with an agent that knows where the person is, and a terminal, beside any page. */
export default function AssistantPanel() {
  const t = useTranslation()
  const panel = useAssistantPanel()
  const { open, tab, chatId, docked, openRequest } = panel
  const isCompact = useCompactLayout()
  // The compact layout overrides docking without changing the stored choice, so the panel is
  // docked again once there is room.
  const isDocked = docked && !isCompact
  const { chats, target, lookAgain } = usePanelChat()
  // The location is reported only while a live chat is in view, not behind the terminal or in a
  // closed panel.
  const location = useReportPanelLocation(open && tab === 'chat' && target.kind === 'live', chatId)
  const archive = useArchiveSession()
  const spinOut = useContinuationAsTask()
  // A docked panel takes no room from the page by covering it, so a press beside it must not close
  // it.
  const hidesItself = useHidesItself(open && !isDocked)
  // Archiving and continuing as a task need a session, so their buttons depend on this and not on
  // `chatId`, which may also name a chat that is archived or gone.
  const live = target.kind === 'live' ? target.chat : undefined
  const element = useFocusBeyond(open)
  // The panel passes its close handler to the layers only while it holds the focus. Otherwise a
  // floating or docked panel would answer for a person who is working in the page beside it.
  const [hasFocus, setHasFocus] = useState(false)
  // What is written stays in its draft.
  useLayerHandler(open && hasFocus ? closeAskOrvane : null, element)
  useGivesWay(open && isCompact)

  // The mark stands on the root element, outside of what React renders here, so the cleanup has to
  // take it away when the panel is closed, undocked or unmounted.
  useEffect(() => {
    const { dataset } = document.documentElement
    if (open && isDocked) dataset.assistantDocked = ''
    return () => {
      delete dataset.assistantDocked
    }
  }, [open, isDocked])

  async function archiveChat(chat: SessionRecord) {
    // `mayEndWork` is awaited first and can stop the archiving. The chat is left only after
    // success, so a failed attempt keeps it in view.
    if (await mayEndWork(chat)) archive.mutate({ sessionId: chat.id }, { onSuccess: () => leaveChat(chat.id) })
  }
  // Built once and placed in one of two ways below: bare in the compact layout, where neither
  // docking nor hiding on a press outside applies, or else as the trigger of the context menu.
  const strip = (
    <header className={styles.strip}>
      <TabButton tab="chat" label={t('askOrvane.chat')} icon={<MessageCircle />} command="toggle-ask-orvane" />
      <ChatMenu chats={chats} selected={live} />
      <ToolbarIconButton
        icon={Archive}
        label={t('askOrvane.archiveChat')}
        disabled={!live}
        onClick={() => live && archiveChat(live)}
      />
      <ToolbarIconButton
        icon={Plus}
        label={t('askOrvane.newChat')}
        shortcut="new-ask-orvane-chat"
        disabled={tab === 'chat' && chatId === null}
        onClick={() => openAskOrvane({ sessionId: null })}
      />
      {live && (
        <ToolbarIconButton icon={SquareArrowOutUpRight} label={t('askOrvane.spinOut')} onClick={() => spinOut(live)} />
      )}
      <TabButton
        tab="terminal"
        label={t('askOrvane.terminal')}
        icon={<SquareTerminal />}
        command="toggle-ask-orvane-terminal"
      />
      <span className={styles.spacer} />
      {!isCompact && (
        <IconToggleButton
          label={t('askOrvane.dock')}
          pressed={docked}
          onClick={() => changeAssistantPanel({ docked: !docked })}
        >
          <PanelRight />
        </IconToggleButton>
      )}
      <ToolbarIconButton
        icon={X}
        label={t('askOrvane.close')}
        shortcut={tab === 'chat' ? 'toggle-ask-orvane' : 'toggle-ask-orvane-terminal'}
        onClick={closeAskOrvane}
      />
    </header>
  )
  // A closed panel and the tab not shown are hidden, not unmounted, so that the chat and the
  // terminal keep their state; `active` tells each whether it is in view. React passes focus
  // events up from menus that are rendered elsewhere in the document, which is why `contains`
  // checks that the focus is really within the panel. When the focus moves inside it, the blur
  // comes first and the focus sets the state again.
  return (
    <aside
      ref={element}
      aria-label={t('askOrvane.title')}
      data-assistant-panel
      data-docked={isDocked || undefined}
      hidden={!open}
      className={styles.panel}
      onFocus={({ currentTarget, target }) => setHasFocus(currentTarget.contains(target))}
      onBlur={() => setHasFocus(false)}
    >
      {isCompact ? (
        strip
      ) : (
        <ContextMenu>
          <ContextMenuTrigger asChild>{strip}</ContextMenuTrigger>
          <ContextMenuContent>
            <ContextMenuCheckboxItem
              checked={docked}
              onCheckedChange={(next) => changeAssistantPanel({ docked: next === true })}
            >
              {t('askOrvane.dock')}
            </ContextMenuCheckboxItem>
            <ContextMenuCheckboxItem
              checked={hidesItself.isOn}
              onCheckedChange={(next) => hidesItself.set(next === true)}
            >
              {t('askOrvane.autoHide')}
            </ContextMenuCheckboxItem>
          </ContextMenuContent>
        </ContextMenu>
      )}
      <div hidden={tab !== 'chat'} className={styles.content}>
        <ChatContent
          target={target}
          active={open && tab === 'chat'}
          location={location}
          focusRequest={openRequest}
          onLookAgain={lookAgain}
        />
      </div>
      <div hidden={tab !== 'terminal'} className={styles.content}>
        <PanelTerminal active={open && tab === 'terminal'} focusRequest={openRequest} />
      </div>
    </aside>
  )
}

/** Whoever closes the panel from within goes on where they were before. */
function useFocusBeyond(open: boolean) {
  const panel = useRef<HTMLElement>(null)
  // Starts with what has the focus at the first render, in case nothing outside is focused before
  // the panel closes.
  const beyond = useRef(document.activeElement)
  useEffect(() => {
    const note = ({ target }: FocusEvent) => {
      // The panel's menus and dialogs are rendered outside its element, so `contains` wouldn't do
      // here. If they were noted, the focus might return to a menu that is gone.
      if (target instanceof Element && !target.closest(ownLayers)) beyond.current = target
    }
    // `focusin` bubbles, unlike `focus`, so a single listener on the document is enough.
    document.addEventListener('focusin', note)
    return () => document.removeEventListener('focusin', note)
  }, [])
  // Before the browser takes the focus from what is hidden now.
  useLayoutEffect(() => {
    // Acts only on closing, and only if the focus is still inside the panel. Whoever closed it by
    // a press on the page keeps the focus where they put it.
    if (open || !panel.current?.contains(document.activeElement)) return
    // `preventScroll` leaves the page where it was, as the element may have been scrolled out of
    // view since.
    if (beyond.current instanceof HTMLElement) beyond.current.focus({ preventScroll: true })
  }, [open])
  return panel
}

/** Where the panel covers the page, nobody would see the one that they go to from there, and would write into it unseen. */
function useGivesWay(isCovering: boolean): void {
  // Where the router masks a location, the masked one is what the address bar shows, so that one
  // counts as the page the person is on.
  const pathname = useRouterState({ select: ({ location }) => (location.maskedLocation ?? location).pathname })
  const shown = useRef(pathname)
  // As an effect event it sees the latest `isCovering` without being a dependency. Only going to
  // another page closes the panel; opening it or shrinking the window to the compact layout
  // doesn't.
  const giveWay = useEffectEvent(() => {
    const page = document.querySelector('main')
    // An agent may lead there as well, while they write their next question.
    if (isCovering && page && !isWritingOutside(page)) closeAskOrvane()
  })
  useEffect(() => {
    // The effect also runs on mount, when both are equal, and must not close a panel that has just
    // been opened.
    if (shown.current !== pathname) giveWay()
    shown.current = pathname
  }, [pathname])
}

interface TabButtonProps {
  tab: PanelTab
  label: string
  icon: ReactNode
  command: string
}

function TabButton({ tab, label, icon, command }: TabButtonProps) {
  // Takes the shown tab from the shared state, so that the two buttons can't disagree. The tab
  // that is pressed stays clickable, and a click asks for the same tab again.
  const { tab: shown } = useAssistantPanel()
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-pressed={shown === tab}
      data-command={command}
      className={styles.tab}
      onClick={() => openAskOrvane({ tab })}
    >
      {icon}
      {label}
    </Button>
  )
}

function ChatMenu({ chats, selected }: { chats: readonly SessionRecord[]; selected: SessionRecord | undefined }) {
  const t = useTranslation()
  // `||` and not `??`, because a label that is an empty string should also give way to the general
  // title.
  const title = selected?.label || t('askOrvane.newChat')
  const { chats: archived } = useArchivedPanelChats(true)
  // The menu is left out only if there are neither current nor archived chats.
  if (chats.length + archived.length === 0) return null
  // Current and archived chats share one radio group. Choosing either just sets the chat's id; an
  // archived one isn't restored by that, but leads to the view that offers it.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" aria-label={t('askOrvane.chats', { title })} className={styles.chatMenu}>
          <span className={styles.chatTitle}>{title}</span>
          <ChevronDown aria-hidden className={iconClass()} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        <DropdownMenuRadioGroup value={selected?.id ?? ''} onValueChange={(sessionId) => openAskOrvane({ sessionId })}>
          {chats.map(({ id, label }) => (
            <DropdownMenuRadioItem key={id} value={id}>
              {label}
            </DropdownMenuRadioItem>
          ))}
          {archived.length > 0 && <DropdownMenuLabel>{t('askOrvane.archivedChats')}</DropdownMenuLabel>}
          {archived.map(({ sessionId, label }) => (
            <DropdownMenuRadioItem key={sessionId} value={sessionId}>
              {label}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

interface ChatContentProps {
  target: PanelChatTarget
  active: boolean
  location: ReturnType<typeof useReportPanelLocation>
  /**
   * Goes to the form for a new chat only; a live chat gets `active` and nothing else about focus.
   */
  focusRequest: number
  onLookAgain: () => void
}

function ChatContent({ target, active, location, focusRequest, onLookAgain }: ChatContentProps) {
  const t = useTranslation()
  const router = useRouter()
  const restore = useRestoreArchivedSession()
  const openAttempt = useOpenAttemptDialog()
  // Stays `undefined` where there is no dialog to open. The focused element is read at the call,
  // not at render, as it is the one from which the sign-in was asked for.
  const signIn =
    openAttempt && ((session: SessionRecord) => openAttempt(signInAttemptOf(session), document.activeElement))
  // Kept here and not in `NewChat`, because it is set while a live chat is shown and `NewChat`
  // isn't mounted yet.
  const [continuation, setContinuation] = useState<ChatContinuation>()
  // The empty dependency list keeps the context value the same for all renders. That holds good
  // because the method uses only its arguments, a state setter and imported functions; anything
  // taken from props would go stale.
  const pane = useMemo<SessionPane>(
    () => ({
      // This `target` is the agent to go on with and hides the outer `target`, the chat shown.
      // Without one, the new chat uses the session's own agent and account.
      openContinuationDraft({ id, label, adapterId, accountId }, target) {
        setContinuation({
          source: { sessionId: id, title: label, include: true },
          agent: target ?? { adapterId, accountId },
        })
        // What was written in the old chat goes over to the draft of the new one. The move isn't
        // awaited, so the panel switches at once and a failure is only logged.
        const moved = moveDraft(sessionDrafts.draftOf(id), sessionDrafts.draftOf(askOrvaneDraft))
        logFailure('moving what was written to another chat', moved)
        // A `null` id leads to the `none` view, which picks up the continuation set above.
        openAskOrvane({ sessionId: null })
      },
    }),
    [],
  )
  const begin = <Button onClick={() => openAskOrvane({ sessionId: null })}>{t('askOrvane.newChat')}</Button>
  switch (target.kind) {
    case 'none':
      // Removing the source only sets `include` to false, so the chosen agent stays. Once the chat
      // has started, the continuation is cleared; otherwise the next new chat would go on from the
      // same source again.
      return (
        <NewChat
          continuation={continuation}
          location={location}
          focusRequest={focusRequest}
          onSourceRemoved={() => setContinuation((now) => now && { ...now, source: { ...now.source, include: false } })}
          onStarted={(sessionId) => {
            setContinuation(undefined)
            showStartedChat(sessionId)
          }}
          onAuthRequired={(attempt) => openAttempt?.(attempt, document.activeElement)}
        />
      )
    case 'live':
      // The key makes React build the view anew for another chat, so nothing of the former chat's
      // state is carried over. While the panel is closed or shows the terminal, the view stays
      // mounted in a hidden scope.
      return (
        <HiddenScope hidden={!active} reason="out-of-view">
          <SessionPaneContext value={pane}>
            <SessionViewHost
              key={target.chat.id}
              session={target.chat}
              active={active}
              taskScope={undefined}
              onAdopted={undefined}
              onAuthRequired={signIn}
              onAuthRecoveryRequired={signIn}
              onOpenSession={({ id, taskId }) => void showSession(router, { sessionId: id, taskId })}
            />
          </SessionPaneContext>
        </HiddenScope>
      )
    case 'archived': {
      // An archived chat can be restored or left for a new one; the button shows that a restore is
      // under way until the request has settled.
      const { sessionId, label } = target.chat
      return (
        <div className={styles.message}>
          <p>{t('askOrvane.archived', { title: label })}</p>
          <Button variant="primary" loading={restore.isPending} onClick={() => restore.mutate({ sessionId })}>
            {t('askOrvane.restoreChat')}
          </Button>
          {begin}
        </div>
      )
    }
    case 'looking':
      return <LoadingStatus label={t('common.loading')} />
    // Unlike `gone`, it isn't settled here whether the chat exists, so another look is offered
    // instead of a new chat.
    case 'unknown':
      return (
        <div className={styles.message}>
          <p>{t('askOrvane.unknown')}</p>
          <Button onClick={onLookAgain}>{t('askOrvane.lookAgain')}</Button>
        </div>
      )
    case 'gone':
      return (
        <div className={styles.message}>
          <p>{t('askOrvane.gone')}</p>
          {begin}
        </div>
      )
  }
}

/** Whether a press beside the panel closes it, as the person has set it. */
function useHidesItself(isFloating: boolean) {
  const { value } = useSettingWithLocal(closesOutsideKey)
  const { mutateAsync: store } = useSetSetting()
  // Off unless it was turned on: a value not yet loaded or never stored doesn't close anything.
  const isOn = value === true
  useEffect(() => {
    // No listener is attached while the panel is closed, docked or told to stay, so presses on the
    // page cost nothing then.
    if (!isOn || !isFloating) return
    const close = ({ target }: PointerEvent) => {
      // Menus, dialogs and toasts stand outside the panel's element but count as its own, so a
      // press on a menu item doesn't close the panel under it.
      if (target instanceof Element && !target.closest(ownLayers)) closeAskOrvane()
    }
    // In the capture phase the press is heard before anything in the page can stop it from
    // spreading. The removal must name the same phase, or the listener would stay.
    document.addEventListener('pointerdown', close, { capture: true })
    return () => document.removeEventListener('pointerdown', close, { capture: true })
  }, [isOn, isFloating])
  return {
    isOn,
    // The value is stored as JSON text, so `true` is sent as the string "true". A failure is
    // logged and not thrown to the menu.
    set: (next: boolean) =>
      logFailure(
        'storing whether the assistant hides itself',
        store({ key: closesOutsideKey, value: JSON.stringify(next) }),
      ),
  }
}
