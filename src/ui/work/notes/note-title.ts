import type { Translator } from '#contract/messages/translator.ts'

/** The title of a note. The note that holds the task's prompt is always called that. */
export const noteTitleText = (t: Translator, { origin, title }: { origin: string; title: string | null }): string =>
  origin === 'prompt' ? t('taskDetail.resource.prompt') : title?.trim() || t('taskDetail.note.untitled')
