import type { Translator } from '#contract/messages/translator.ts'

const runs = /\n(?:[^\S\n]*\n){4,}/g

/** For texts by which a person decides: many empty lines would push what follows out of their sight. */
export const countEmptyLines = (t: Translator, text: string): string =>
  text.replace(runs, (run) => {
    const count = run.split('\n').length - 2
    return `\n⋮ ${t('chat.diff.emptyLines', { count, countText: count.toLocaleString(t.locale) })}\n`
  })
