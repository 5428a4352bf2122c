import type { Translator } from '#contract/messages/translator.ts'

/** The task's prompt goes by that name, whatever title it has. */
export const noteTitleText = (t: Translator, { origin, title }: { origin: string; title: string | null }): string =>
  origin === 'prompt' ? t('taskDetail.resource.prompt') : title?.trim() || t('taskDetail.note.untitled')
