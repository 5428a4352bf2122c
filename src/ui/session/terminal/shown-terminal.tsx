/*
 * Shows one terminal and ties its long-lived object to React. A ref callback builds a
 * `MountedTerminal` on the screen element, and an effect hands it the current props, theme, font
 * and key settings after each render. What happens there comes back as a page value, from which
 * the failure card, the notices and the key caps are drawn. Until the object exists, a constant
 * state takes its place.
 */
import { useQuery } from '@tanstack/react-query'
import { CircleAlert } from 'lucide-react'
import { use, useCallback, useEffect, useImperativeHandle, useState } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { useIsAttachDeferred, useIsAutoFocusAllowed, useIsHidden } from '#ui/components/panes/hidden-scope.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useTheme } from '#ui/shell/theme/apply/theme-provider.tsx'
import { PaneIdentityContext } from '#ui/session/view/pane-state.ts'
import { TerminalExits } from './keys/terminal-exits.tsx'
import { TerminalKeyCaps } from './keys/terminal-key-caps.tsx'
import { useTerminalLinkOptions } from './links/use-link-options.ts'
import { MountedTerminal, notAttached } from './mounted-terminal.ts'
import { TerminalNotices } from './notices/terminal-notices.tsx'
import { useTerminalFont } from './settings/use-terminal-font.ts'
import styles from './terminal-session-view.module.css'
import type { TerminalSessionViewProps } from './terminal-view-props.ts'

/**
 * Made once outside the component, so that renders before the terminal exists all read the same
 * page value instead of a new one each time.
 */
const nothingYet = createPageValue(notAttached)

export function ShownTerminal(props: TerminalSessionViewProps) {
  const { terminalId, exited, active, label, sessionId, handle, children } = props
  const t = useTranslation()
  const { mounted, ref } = useMountedTerminal(props)
  useEndsWithView(true)
  const state = usePageValue(mounted?.state ?? nothingYet)
  // The methods close over `mounted`, so the handle is rebuilt when that changes. Before the
  // terminal exists, `focus` and `type` do nothing, `selection` gives an empty string and
  // `terminal` gives null.
  useImperativeHandle(
    handle,
    () => ({
      focus: (isAsked) => mounted?.focusTerminalWhenAllowed(isAsked),
      type: (text) => mounted?.type(text),
      selection: () => mounted?.selection() ?? '',
      // Read at the time of the call, because the widget can appear in the state after this handle
      // was made.
      terminal: () => mounted?.state.read().widget?.terminal ?? null,
    }),
    [mounted],
  )
  const isPassive = state.role === 'passive' && state.phase === 'ready' && !exited

  // The screen element is rendered whatever the state is, with the failure card beside it.
  // Removing it while a failure shows would run the ref's cleanup and dispose the terminal that
  // `retry` needs.
  return (
    <section
      aria-label={label ?? t('terminal.label')}
      aria-busy={!state.painted}
      className={styles.view}
      style={{ background: state.background }}
    >
      {/* Otherwise the conversation beside it would take Ctrl+F, with which vim and less turn a page. */}
      <KeyboardZone name="terminal">
        <div ref={ref} className={mergeClassNames(styles.screen, isPassive && styles.passive)} />
        <TerminalExits />
      </KeyboardZone>
      {state.failure !== undefined && (
        <div className={styles.failure}>
          <NoticeCard
            tone="danger"
            icon={CircleAlert}
            title={t('terminal.attachFailed.title')}
            actions={
              <Button size="sm" onClick={() => mounted?.retry()}>
                {t('terminal.attachFailed.retry')}
              </Button>
            }
          >
            {errorMessage(state.failure)}
          </NoticeCard>
        </div>
      )}
      <TerminalNotices
        state={state}
        noticeKey={sessionId ?? terminalId}
        isPassive={isPassive}
        onTakeControl={() => mounted?.takeControl()}
      />
      {active && !exited && mounted && state.widget && (
        <TerminalKeyCaps terminal={state.widget.terminal} setInputFilter={mounted.setInputFilter} />
      )}
      {children}
    </section>
  )
}

function useMountedTerminal(props: TerminalSessionViewProps) {
  const { terminalId, exited, active, collapsed = false, sessionId, autoFocus = false, focusRequest } = props
  const { paste = noHandlers, onDrawn } = props
  const client = useBackendClient()
  const scope = use(PaneIdentityContext)?.viewId ?? ''
  const [mounted, setMounted] = useState<MountedTerminal | null>(null)
  // React runs the returned cleanup when the element goes or when this callback changes. Another
  // client, terminal or scope therefore disposes the old object and builds a new one on the same
  // element, whereas other props only reach `update`.
  const ref = useCallback(
    (element: HTMLDivElement) => {
      const terminal = new MountedTerminal(element, client, { terminalId, scope })
      setMounted(terminal)
      return () => terminal.dispose()
    },
    [client, terminalId, scope],
  )

  const { data: shell } = useQuery({
    ...terminalsQuery(client),
    // Undefined while the list is loading or lacks this terminal, which then counts as having no
    // Windows shell.
    select: (terminals) => terminals.find(({ id }) => id === terminalId)?.shell,
  })
  // Hooks are called inside this literal, so each entry has to be evaluated on every render. That
  // is why `useIsHidden()` stands before `|| collapsed`: the other way round, a collapsed view
  // would skip the hook.
  const place = {
    exited,
    active,
    hidden: useIsHidden() || collapsed,
    attachDeferred: useIsAttachDeferred(),
    autoFocus,
    autoFocusAllowed: useIsAutoFocusAllowed(),
    focusRequest,
    windowsShell: /\.exe$/i.test(shell ?? ''),
    sessionId,
    appHotkeys: useHotkeyManager(),
    paste,
    links: useTerminalLinkOptions(props),
    theme: useTheme(),
    font: useTerminalFont(),
    onDrawn: () => onDrawn?.(),
  }
  // Has no dependency list because `place` is a new object on each render. The first run finds no
  // terminal; `setMounted` causes the render whose effect delivers the first place.
  useEffect(() => mounted?.update(place))
  return { mounted, ref }
}

const noHandlers = {}
