/*
 * Shows either the composer of a new session or a list of conversations to continue, switched by
 * one local flag. Both can end in `page.land` with the id of the session that came of it. Opening
 * a listed conversation for a look lands nothing and gives it a preview tab of its own.
 */
import { useState } from 'react'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ContinueExternalPill } from '#ui/session/workspace/external/continue-external.tsx'
import { DraftStartPane } from '#ui/tasks/composer/session-draft/draft-start-pane.tsx'
import { isWorthKeeping } from '#ui/tasks/composer/session-draft/use-discard-draft.tsx'
import { DraftExternalSessionsView } from '#ui/tasks/dialogs/external/draft-external-sessions.tsx'
import { useLiveExternalCount } from '#ui/tasks/dialogs/external/external-conversations.ts'
import { keepExternalPreview } from '#ui/tasks/dialogs/external/external-previews.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import { useConversationPlaces } from './external-content.tsx'
import type { TabContentProps } from './tab-content.tsx'
import styles from './content.module.css'

/** A new session's composer, or the conversations that can go on in its place. */
export function DraftContent(props: TabContentProps & { previewId: string; draftId: string }) {
  const { page, previewId, draftId, active, isNamed, controls } = props
  const t = useTranslation()
  const [isChoosing, setChoosing] = useState(false)
  const places = useConversationPlaces(page)
  // Counts over the same folders that the list below gets through `places`.
  const live = useLiveExternalCount(places.folders)
  const taskId = page.task.id

  /** What somebody has written stays, beside the session. */
  function landConverted(sessionId: string): void {
    // Read at the moment of landing and not during render, so the decision rests on what is stored
    // by then.
    const draft = taskDrafts.local.read(keyOf({ taskId, draftId }))
    // With no draft, or one not worth keeping, `previewId` goes along and names this tab to
    // `land`. With a draft worth keeping the key is left out, so `land` learns of the session
    // alone.
    page.land({ sessionId, ...(!(draft && isWorthKeeping(draft)) && { previewId }) })
  }
  // Switching unmounts the other side, so component state held inside either of them starts anew.
  const content = isChoosing ? (
    <div className={styles.conversations}>
      <DraftExternalSessionsView
        active={active}
        live={live}
        source={{
          ...places,
          onConverted: landConverted,
          onOpenPreview(conversation) {
            const conversationKey = keepExternalPreview(conversation)
            // Without a key there is nothing that a preview id could name, so no tab opens.
            if (conversationKey === undefined) return
            // The tab carries only this id. `ExternalContent` later finds the conversation among
            // the kept previews by the same key, which is why it has to be kept first.
            const preview = previewIdOf({ kind: 'external', conversationKey })
            page.tabs.open({ kind: 'session-preview', previewId: preview }, 'permanent', { focus: true })
          },
        }}
        onBack={() => setChoosing(false)}
        onPicked={() => setChoosing(false)}
      />
    </div>
  ) : (
    <DraftStartPane
      taskId={taskId}
      draftId={draftId}
      active={active}
      lead={<ContinueExternalPill open={false} className={styles.lead} onToggle={() => setChoosing(true)} />}
      onLanded={(sessionId, attempt) => page.land({ previewId, sessionId, attempt })}
    />
  )
  // Under a tab that names the draft, neither the header nor `controls` is drawn.
  if (!isNamed) return content
  return (
    <div className={styles.session}>
      <PaneToolbar aria-label={t('taskDetail.session.new')} className={styles.header}>
        <h2 className={styles.name}>{t('taskDetail.session.new')}</h2>
        <span className={styles.spacer} />
        {controls}
      </PaneToolbar>
      {content}
    </div>
  )
}
