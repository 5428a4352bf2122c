import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { cleanNoticeText } from '#common/text/notice-text.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { NotificationKind } from '#contract/settings/notifications.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Writes the texts of notices in the person's language. */
export interface NoticeWords {
  t: Translator
  title(taskId: string, status: PlainMessageKey): string
  /** A text, and below it which agent works where. */
  body(text: string, session: SessionRecord | undefined): string
}

/**
 * Answers the texts for a kind of notice. Undefined while no device listens, or when the person has switched that kind
 * off.
 */
export type WordsFor = (category: NotificationKind) => NoticeWords | undefined

export function createNoticeWords(
  db: Pick<AppDatabase, 'getTask' | 'getRepos' | 'getWorktree'>,
  t: Translator,
): NoticeWords {
  function describe({ adapterName: adapter, repoId, worktreeId }: SessionRecord): string {
    const repo = repoDisplayNames(db.getRepos()).get(repoId)
    const branch = db.getWorktree(worktreeId)?.branch
    if (repo === undefined) return adapter
    return branch
      ? t('notification.descriptionOnRepoBranch', { adapter, repo, branch })
      : t('notification.descriptionOnRepo', { adapter, repo })
  }

  return {
    t,
    title(taskId, status) {
      const task = cleanNoticeText(db.getTask(taskId)?.name ?? '', 60)
      return task ? t('notification.titleWithTask', { task, status: t(status) }) : t(status)
    },
    body: (text, session) => cleanNoticeText(text) + (session ? `\n${cleanNoticeText(describe(session), 100)}` : ''),
  }
}
