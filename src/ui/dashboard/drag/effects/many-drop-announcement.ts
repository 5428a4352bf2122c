import type { Translator } from '#contract/messages/translator.ts'

/** What a target is called in the sentence after a drop: what was done, or where the cards went. */
export type DropTargetName = { kind: 'verb'; verb: string } | { kind: 'place'; name: string }

const verbKeys = {
  restore: 'Restored',
  reopen: 'Reopened',
  'mark-read': 'MarkedRead',
  'mark-unread': 'MarkedUnread',
} as const

/** Says what has become of several cards; nothing when nothing has. */
export function manyDropAnnouncement(
  t: Translator,
  moved: number,
  total: number,
  target: DropTargetName,
): string | null {
  if (moved === 0) return null
  const isAll = moved >= total
  const partial = { moved, total, count: total - moved }
  if (target.kind === 'place') {
    return isAll
      ? t('dashboard.drop.announceMany', { count: moved, target: target.name })
      : t('dashboard.drop.announceManyPartial', { ...partial, target: target.name })
  }
  const verb = (verbKeys as Partial<Record<string, (typeof verbKeys)[keyof typeof verbKeys]>>)[target.verb]
  if (!verb) return null
  return isAll
    ? t(`dashboard.drop.announceMany${verb}`, { count: moved })
    : t(`dashboard.drop.announceMany${verb}Partial`, partial)
}
