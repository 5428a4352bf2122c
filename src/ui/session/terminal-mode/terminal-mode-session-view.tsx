/*
 * Puts together the whole view of a session that runs in a terminal: the terminal with its
 * overlays in the middle and the foot with the composer below. The prompting object is made here
 * once and reaches the foot as a prop and other parts through a context. Two refs connect the
 * halves: the foot focuses the terminal and reads its selection through one, and the composer
 * reports through the other whether files are still being added. The terminal comes from a shared
 * query, so the view must also cope with a list that is still loading or lacks this session's
 * terminal.
 */
import { useQuery } from '@tanstack/react-query'
import { SquareTerminal } from 'lucide-react'
import { useCallback, useMemo, useRef } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { HiddenScope } from '#ui/components/panes/hidden-scope.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { DropToAttachOverlay, useFileDrop } from '#ui/session/composer/drop-overlay.tsx'
import { TerminalUploadBanner } from '#ui/session/terminal/notices/terminal-upload-banner.tsx'
import { TerminalSessionView } from '#ui/session/terminal/terminal-session-view.tsx'
import type { TerminalViewHandle } from '#ui/session/terminal/terminal-view-props.ts'
import { useHeldReviewItems } from '#ui/session/transcript/requests/reviews/use-held-review-items.ts'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'
import { useSessionSeenEffect } from '#ui/session/view/actions/seen.ts'
import { useTakesPrompts } from '#ui/session/view/cards/use-takes-prompts.ts'
import { SessionViewFrame } from '#ui/session/view/session-view-frame.tsx'
import { linkPhase } from '#ui/session/view/status/session-facts.ts'
import { useComposerShown } from './delivery/composer-visibility.ts'
import { TerminalDeliveryStrip } from './delivery/terminal-delivery-strip.tsx'
import { TerminalPromptingContext, useTerminalPrompts } from './delivery/use-terminal-prompts.ts'
import { useTerminalFiles } from './input/use-terminal-files.ts'
import { useTerminalPaletteStyle } from './start/palette-style.ts'
import { SessionReconnectOverlay } from './start/session-reconnect-overlay.tsx'
import { TerminalStartPanel } from './start/terminal-start-panel.tsx'
import { useTerminalOverlay } from './start/use-terminal-overlay.ts'
import { TerminalFoot } from './terminal-foot.tsx'
import styles from './terminal-mode.module.css'

export interface TerminalModeSessionViewProps {
  session: SessionRecord
  /** The person works in this view. */
  active: boolean
  /** The view is folded up to a narrow strip. */
  collapsed: boolean
  onAuthRecoveryRequired: ((session: SessionRecord) => void) | undefined
  onOpenSession?: ((session: SessionRecord) => void) | undefined
}

/** Shows a session whose agent runs in a terminal, with a composer for its prompts. */
export function TerminalModeSessionView({
  session,
  active,
  collapsed,
  onAuthRecoveryRequired,
  onOpenSession,
}: TerminalModeSessionViewProps) {
  const { id: sessionId, taskId = '', terminalId } = session
  const comments = useHeldReviewItems(taskId, sessionId)
  // The prompts are set up before any composer is mounted, so they get a function that looks into
  // this ref when called. Until a composer has registered, the answer is false.
  const isAttaching = useRef((): boolean => false)
  // The composer's effect depends on this function, so its identity must stay the same or the
  // effect would run on each render. `void` matters as well: an assignment yields the assigned
  // function, and the effect would hand that to React as its cleanup.
  const bindAttaching = useCallback((ask: () => boolean) => void (isAttaching.current = ask), [])
  const prompts = useTerminalPrompts(session, comments, () => isAttaching.current())
  // This object is the context's value, and a new one renders all its consumers again. It is
  // replaced only when the prompts or the callback change.
  const prompting = useMemo(() => ({ ...prompts, onOpenSession }), [prompts, onOpenSession])
  // A collapsed view does not count as seen, even when it is the active one.
  useSessionSeenEffect(session, active && !collapsed)

  const { data: terminals } = useQuery(terminalsQuery(useBackendClient()))
  // Undefined both while the list loads and when the terminal is not in it. Files can be dropped
  // on this place only when the terminal was found.
  const terminal = terminals?.find(({ id }) => id === terminalId)
  const view = useRef<TerminalViewHandle>(null)
  const files = useTerminalFiles(sessionId, prompts.uploader)
  const { isDragging, dropTarget } = useFileDrop(files.dropFiles)
  // `terminalsLoaded` separates the two cases in which `terminal` is undefined: not known yet, and
  // known to be absent.
  const overlay = useTerminalOverlay(session, { active, terminal, terminalsLoaded: terminals !== undefined })
  // A link phase comes before the other states. With one, only the reconnect overlay is shown,
  // over the terminal if that is known. Without one, an overlay phase brings the start panel, and
  // with neither of them nor a terminal, the empty state appears.
  const link = linkPhase(session)
  const takesPrompts = useTakesPrompts(session)
  // Must be the same condition as in the foot. The delivery strip is placed here without a
  // composer and in the foot with one, so a difference would show it twice or not at all.
  const showsComposer = useComposerShown(sessionId) && takesPrompts
  const paste = useMemo(
    () => ({ onImagePaste: files.pasteImages, onNativeFilePaste: files.pasteClipboardFilesToTerminal }),
    [files.pasteImages, files.pasteClipboardFilesToTerminal],
  )

  // The callbacks for the foot read the terminal's handle only when they are called. While no
  // terminal is mounted, focusing does nothing and the selection is an empty string.
  return (
    <TerminalPromptingContext value={prompting}>
      <SessionViewFrame
        foot={
          <TerminalFoot
            prompting={prompting}
            active={active && !collapsed}
            comments={comments.items}
            focusTerminal={() => view.current?.focus(true)}
            readSelection={() => view.current?.selection() ?? ''}
            bindAttaching={bindAttaching}
            onAuthRecoveryRequired={onAuthRecoveryRequired}
          />
        }
      >
        <div className={styles.place} style={useTerminalPaletteStyle(true)} {...(terminal && dropTarget)}>
          {!showsComposer && <TerminalDeliveryStrip sessionId={sessionId} placement="terminal" />}
          <div className={styles.terminal}>
            {terminal ? (
              // With a composer beside it, the terminal takes the focus only when the person goes there.
              <HiddenScope hidden={false} reason="out-of-view" allowsAutoFocus={!showsComposer}>
                <SessionTerminal
                  {...{ session, terminal, active, collapsed, paste }}
                  handle={view}
                  onDrawn={overlay.onDrawn}
                />
              </HiddenScope>
            ) : (
              !overlay.phase && !link && <NoTerminal session={session} />
            )}
            {files.activity && <TerminalUploadBanner {...files.activity} />}
            {overlay.phase && !link && (
              <TerminalStartPanel session={session} kind={overlay.phase.kind} terminalKnown={terminal !== undefined} />
            )}
            {link && <SessionReconnectOverlay phase={link} />}
            {isDragging && <DropToAttachOverlay />}
          </div>
        </div>
      </SessionViewFrame>
    </TerminalPromptingContext>
  )
}

/**
 * Taken from the parameters of `TerminalSessionView`, so a change to these props there is checked
 * here too.
 */
interface SessionTerminalProps extends Pick<
  Parameters<typeof TerminalSessionView>[0],
  'active' | 'handle' | 'onDrawn' | 'paste'
> {
  session: SessionRecord
  terminal: { id: string; exited: boolean }
  collapsed: boolean
}

/**
 * Translates the session record into the props of the terminal. What is not named here, such as
 * the handle and `collapsed`, is passed on unchanged, and `taskId` is left out entirely for a
 * session without a task.
 */
function SessionTerminal({ session, terminal: { id, exited }, ...view }: SessionTerminalProps) {
  const t = useTranslation()
  const { adapterName: name, id: sessionId, repoId, taskId, worktreePath } = session
  return (
    <TerminalSessionView
      {...view}
      terminalId={id}
      exited={exited}
      label={t('session.terminalMode.title', { name })}
      cwd={worktreePath}
      repoId={repoId}
      {...(taskId && { taskId })}
      sessionId={sessionId}
    />
  )
}

function NoTerminal({ session: { adapterName: name } }: { session: SessionRecord }) {
  const t = useTranslation()
  return (
    <div className={styles.empty}>
      <ConversationEmptyState
        icon={<SquareTerminal aria-hidden className={iconClass('md')} />}
        title={t('session.terminalMode.title', { name })}
        description={t('session.terminalMode.body')}
      />
    </div>
  )
}
