/*
 * Draws a session's browser pane: a strip of its tabs, with a toolbar and the live page for a tab.
 * The state of the tabs is in `browserTabStore`, which the strip and the tab views each read for
 * themselves. Clicks and typed addresses go out to the host or to the functions of the store, and
 * the pane changes when the store does. Calls that open or move a page drop their rejections here,
 * so a failure is seen only through what the store says of the tab.
 */
import { ArrowLeft, ArrowRight, Bot, Maximize, Plus, RotateCw, X } from 'lucide-react'
import { useMemo, useState, type KeyboardEvent } from 'react'
import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import type { PageMove } from '#common/browser/pages.ts'
import { parseTypedUrl } from '#common/browser/parse-operation.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TabDefinition } from '#ui/session/workspace/strips/tab-definition.ts'
import { TabStrip } from '#ui/session/workspace/strips/tab-strip.tsx'
import { takesPrompts } from '#ui/session/view/cards/facts-of-session.ts'
import { CommentCard } from '../comments/comment-card.tsx'
import { PickButton } from '../comments/pick-button.tsx'
import { attachEmbeddedPage, openBrowserTab } from '../live-pages.ts'
import { browserTabStore, closeBrowserTab, currentBrowserTab, selectBrowserTab, type AgentBrowserTab } from '../tabs.ts'
import { handleBrowserToolRequest } from '../tool-requests.ts'
import { PageView } from './page-view.tsx'
import styles from './browser-pane.module.css'

/** For failures of a page that are shown in the page's place. */
const ignore = () => {}

/** The pages that a session's agent and the person look at together. */
export function BrowserPane(props: BrowserPaneProps) {
  const host = getHostBridge()?.agentBrowser
  // Without a host, `SessionTabs` isn't mounted, so its hooks don't run and nothing is drawn.
  return host && <SessionTabs host={host} {...props} />
}

interface BrowserPaneProps {
  session: SessionRecord
  onHide: () => void
}

function SessionTabs({ host, session, onHide }: BrowserPaneProps & { host: HostAgentBrowser }) {
  const t = useTranslation()
  const { id: sessionId } = session
  const mayComment = takesPrompts(session)
  const store = usePageValue(browserTabStore)
  const { tabs, currentBySession } = store
  // Needed for the reload key, which acts on the session's current tab wherever the focus is in
  // the pane.
  const current = currentBrowserTab(store, sessionId)
  /** The new tab whose address the person is about to type. */
  const [newTabId, setNewTabId] = useState<string>()
  // Answers the id at once, while the page is still being opened. The plus button passes that id
  // to `setNewTabId`, which gives the new tab's address field the focus. The empty pane's field
  // doesn't, as its address is already typed.
  function open(url: string): string {
    const { tabId, ready } = openBrowserTab(host, {
      sessionId,
      profile: session.taskId ?? sessionId,
      isPersons: true,
      url,
    })
    // When opening fails, `attachEmbeddedPage` has marked the tab as lost, and the tab says so.
    // Without this catch the rejection would go unhandled.
    ready.catch(ignore)
    return tabId
  }
  // A string is compared by value, so it can stand as a dependency below where a new array would
  // differ on each render. One tab gives, for example, `[["t1","localhost:3000/cart"]]`.
  const names = JSON.stringify(
    tabs.filter((tab) => tab.sessionId === sessionId).map((tab) => [tab.tabId, nameOf(tab) || t('browser.tab.new')]),
  )
  // Store changes such as loading leave these definitions as they are; they are built again when a
  // tab comes, goes, moves or gets another name. Each `TabView` still follows the store by itself,
  // so it misses nothing.
  const definitions = useMemo(
    () =>
      (JSON.parse(names) as [string, string][]).map(([id, name]): TabDefinition => ({
        id,
        name,
        content: <TabView host={host} tabId={id} isNew={id === newTabId} mayComment={mayComment} />,
      })),
    [names, host, newTabId, mayComment],
  )
  const hide = (
    <IconButton size="xs" label={t('browser.pane.hide')} onClick={onHide}>
      <X aria-hidden />
    </IconButton>
  )
  return (
    <aside
      aria-label={t('browser.pane.title')}
      className={styles.pane}
      onKeyDownCapture={(event) => {
        // Other keys, and a reload key while there is no current tab, pass on untouched.
        if (!current || !isReloadKey(event)) return
        // The browser would reload the whole window, and all its browser tabs would be lost.
        event.preventDefault()
        // The handler runs in the capture phase, so stopping here keeps the key from the handlers
        // of the elements inside the pane.
        event.stopPropagation()
        reload(host, current)
      }}
    >
      {definitions.length > 0 ? (
        <TabStrip
          tabs={definitions}
          activeId={currentBySession.get(sessionId)}
          onSelect={(tabId) => selectBrowserTab({ sessionId, tabId })}
          onClose={closeBrowserTab}
          actions={
            <div className={styles.actions}>
              <IconButton size="xs" label={t('browser.tab.new')} onClick={() => setNewTabId(open('about:blank'))}>
                <Plus aria-hidden />
              </IconButton>
              {hide}
            </div>
          }
        />
      ) : (
        <div className={styles.tab}>
          <PaneToolbar aria-label={t('browser.pane.title')}>
            <AddressField url="about:blank" isNew={false} onOpen={open} />
            {hide}
          </PaneToolbar>
          <p className={styles.message}>{t('browser.empty.text')}</p>
        </div>
      )}
    </aside>
  )
}

/**
 * An attached page is told to reload. One that isn't attached has to be opened again, and
 * `attachEmbeddedPage` would do nothing for an attached one.
 */
const reload = (host: HostAgentBrowser, { tabId, attached }: AgentBrowserTab) =>
  void (attached ? host.go(tabId, { action: 'reload' }) : attachEmbeddedPage(host, tabId)).catch(ignore)

/**
 * The lower case makes Caps Lock and Shift count too, so Ctrl+Shift+R also matches. Alt is ruled
 * out because AltGr can arrive as Ctrl with Alt. F5 counts with any modifiers.
 */
const isReloadKey = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key === 'F5' || (key.toLowerCase() === 'r' && (isMacPlatform() ? metaKey : ctrlKey) && !altKey)

const nameOf = ({ title, url }: AgentBrowserTab) =>
  title || (url === 'about:blank' ? '' : url.replace(/^https?:\/\//, ''))

interface TabViewProps {
  host: HostAgentBrowser
  tabId: string
  isNew: boolean
  /** The session can take a comment on the page now. */
  mayComment: boolean
}

function TabView({ host, tabId, isNew, mayComment }: TabViewProps) {
  const t = useTranslation()
  const { tabs, busy, comments } = usePageValue(browserTabStore)
  const tab = tabs.find((each) => each.tabId === tabId)
  // A tab that has left the store draws nothing. The check stands after the hooks, which must run
  // in the same order on each render.
  if (!tab) return null
  // A session has one comment at most, whichever tab it is about. The card is therefore drawn only
  // where the comment's `tabId` is this tab's.
  const comment = comments.get(tab.sessionId)
  const go = (move: PageMove) => void host.go(tabId, move).catch(ignore)
  /** Gives the page the pane's size again. Agents often leave it in a phone's size. */
  const fitPane = () =>
    void handleBrowserToolRequest(
      { operation: { kind: 'viewport', change: { type: 'reset' } }, sessionId: tab.sessionId, taskId: null, tabId },
      host,
    )
  // Below the toolbar, a lost or crashed page comes first and shows a message with a reload
  // button. A tab that is neither of these nor attached is still opening, and its place stays
  // empty.
  return (
    <div className={styles.tab}>
      <PaneToolbar aria-label={t('browser.pane.title')}>
        <IconButton size="xs" label={t('common.back')} disabled={!tab.canGoBack} onClick={() => go({ action: 'back' })}>
          <ArrowLeft aria-hidden />
        </IconButton>
        <IconButton
          size="xs"
          label={t('browser.nav.forward')}
          disabled={!tab.canGoForward}
          onClick={() => go({ action: 'forward' })}
        >
          <ArrowRight aria-hidden />
        </IconButton>
        {tab.loading ? (
          <IconButton size="xs" label={t('browser.nav.stop')} onClick={() => go({ action: 'stop' })}>
            <X aria-hidden />
          </IconButton>
        ) : (
          <IconButton size="xs" label={t('browser.nav.reload')} onClick={() => reload(host, tab)}>
            <RotateCw aria-hidden />
          </IconButton>
        )}
        <AddressField url={tab.url} isNew={isNew} onOpen={(url) => go({ url })} />
        {tab.emulated && (
          <>
            <span className={styles.agent}>
              {t('browser.agent.viewport', { width: tab.emulated.width, height: tab.emulated.height })}
            </span>
            <IconButton size="xs" label={t('browser.viewport.reset')} disabled={busy.has(tabId)} onClick={fitPane}>
              <Maximize aria-hidden />
            </IconButton>
          </>
        )}
        {busy.has(tabId) && <AgentMark />}
        {tab.loading && <Spinner size="sm" />}
        {mayComment && <PickButton host={host} tab={tab} />}
      </PaneToolbar>
      {tab.isLost || tab.crashed ? (
        <div className={styles.message}>
          <p>{t(tab.isLost ? 'browser.lost.text' : 'browser.crashed.text')}</p>
          <Button onClick={() => reload(host, tab)}>{t('browser.nav.reload')}</Button>
        </div>
      ) : (
        tab.attached && (
          <PageView
            host={host}
            tabId={tabId}
            label={nameOf(tab) || t('browser.tab.new')}
            dialog={tab.dialog}
            choice={tab.choice}
          >
            {comment?.tabId === tabId && <CommentCard sessionId={tab.sessionId} comment={comment} />}
          </PageView>
        )
      )}
    </div>
  )
}

function AgentMark() {
  const t = useTranslation()
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span role="status" aria-label={t('browser.agent.working')} className={styles.agent}>
          <Bot aria-hidden size={14} />
        </span>
      </TooltipTrigger>
      <TooltipContent>{t('browser.agent.working')}</TooltipContent>
    </Tooltip>
  )
}

interface AddressFieldProps {
  url: string
  isNew: boolean
  /**
   * Gets the address as `parseTypedUrl` answered it, not the raw text of the field.
   */
  onOpen: (url: string) => void
}

/** Shows the page's address until the person types another one. */
function AddressField({ url, isNew, onOpen }: AddressFieldProps) {
  const t = useTranslation()
  // Undefined means that nothing is being typed and the page's address shows. An empty string is
  // typed text, so a cleared field stays empty and doesn't jump back to the address.
  const [typed, setTyped] = useState<string>()
  const [isRefused, setIsRefused] = useState(false)
  const shown = url === 'about:blank' ? '' : url
  return (
    <form
      className={styles.address}
      onSubmit={(event) => {
        event.preventDefault()
        // Enter without typing submits the address that is shown.
        const address = parseTypedUrl(typed ?? shown)
        setIsRefused(!address.ok)
        // A refused address stays in the field, where the person can correct it, and the tooltip
        // tells why nothing opened.
        if (!address.ok) return
        // From here the field follows the page's address again, including redirects.
        setTyped(undefined)
        onOpen(address.value)
      }}
    >
      <Tooltip open={isRefused}>
        <TooltipTrigger asChild>
          <div>
            <Input
              size="xs"
              aria-label={t('browser.address.label')}
              placeholder={t('browser.address.placeholder')}
              aria-invalid={isRefused}
              autoFocus={isNew}
              value={typed ?? shown}
              onFocus={(event) => event.currentTarget.select()}
              onChange={(event) => {
                setTyped(event.currentTarget.value)
                // The refusal was about the earlier text, so the next change takes it back.
                setIsRefused(false)
              }}
              onBlur={() => {
                // Leaving the field without Enter drops what was typed and shows the page's
                // address again.
                setTyped(undefined)
                setIsRefused(false)
              }}
            />
          </div>
        </TooltipTrigger>
        <TooltipContent>{t('browser.address.refused')}</TooltipContent>
      </Tooltip>
    </form>
  )
}
