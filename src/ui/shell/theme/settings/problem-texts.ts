/*
 * Puts theme problems into words: one text per item, and a short summary per file. Both work on
 * the records that `groupThemeProblems` builds.
 */
import type { Translator } from '#contract/messages/translator.ts'
import type { ThemeFileProblems, ThemeProblemItem } from '../list/theme-problems.ts'

/**
 * An error's message is shown as it comes, without translation; the other kinds go through `t`.
 */
export function themeProblemItemText(item: ThemeProblemItem, t: Translator): string {
  if (item.kind === 'error') return item.message
  if (item.kind === 'taken') return t('settings.theme.idTaken', { id: item.themeId })
  const { notice } = item
  // There is no default case, so under strict checks a new notice kind fails to compile until it
  // gets a text.
  switch (notice.kind) {
    case 'newer-version':
      return t('settings.theme.noticeNewerVersion')
    case 'unknown-key':
      return t('settings.theme.noticeUnknownKey', { key: notice.key })
    case 'renamed-token':
      return t('settings.theme.noticeRenamedToken', { from: notice.from })
    case 'dropped-syntax':
      return t('settings.theme.noticeDroppedSyntax')
    case 'unknown-base':
      return t('settings.theme.noticeUnknownBase', { base: notice.base })
  }
}

export function themeProblemSummary(
  { file, severity, items }: ThemeFileProblems,
  t: Translator,
): { name: string; tip: string; description: string } {
  // Severity alone picks between the problem and the notice wording, while the count covers items
  // of both sorts.
  const isError = severity === 'error'
  return {
    name: t(isError ? 'settings.theme.problemsIn' : 'settings.theme.noticesIn', { file }),
    tip: t(isError ? 'settings.theme.problemCount' : 'settings.theme.noticeCount', { count: items.length, file }),
    description: t(isError ? 'settings.theme.hasProblems' : 'settings.theme.hasNotices'),
  }
}
