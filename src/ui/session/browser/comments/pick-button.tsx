/*
 * Starts and stops the picking of an element, and turns the picked one into the session's comment.
 * The state of the button comes from the store, by tab, while the comment is stored by session.
 */
import { MessageSquarePlus } from 'lucide-react'
import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { browserTabStore, setPicking, writeBrowserComment, type AgentBrowserTab } from '../tabs.ts'

interface PickButtonProps {
  host: HostAgentBrowser
  tab: AgentBrowserTab
}

/** Lets the person pick an element of the page to comment on. */
export function PickButton({ host, tab: { tabId, sessionId, attached } }: PickButtonProps) {
  const t = useTranslation()
  const isPicking = usePageValue(browserTabStore).picking.has(tabId)
  async function pick(): Promise<void> {
    // Set before the wait, so that a second click stops the picking and doesn't start another.
    setPicking(tabId, true)
    try {
      const picked = await host.pick(tabId)
      // A comment that was begun for another element keeps its words.
      const { text = '' } = browserTabStore.read().comments.get(sessionId) ?? {}
      // When nothing was picked, an earlier comment stays as it was. Otherwise the new element
      // replaces the old one, and the text is read after the wait, so words typed meanwhile are
      // kept.
      if (picked) writeBrowserComment(sessionId, { ...picked, tabId, text })
    } catch (err) {
      toast.error({ title: t('browser.comment.notPicked'), cause: err })
    } finally {
      // Stopping by the button doesn't clear the state itself; it is cleared here once `host.pick`
      // settles, whatever the outcome.
      setPicking(tabId, false)
    }
  }
  return (
    <IconToggleButton
      label={t(isPicking ? 'browser.comment.picking' : 'browser.comment.title')}
      pressed={isPicking}
      disabled={!attached}
      onClick={() => void (isPicking ? host.stopPicking(tabId) : pick())}
    >
      <MessageSquarePlus aria-hidden />
    </IconToggleButton>
  )
}
