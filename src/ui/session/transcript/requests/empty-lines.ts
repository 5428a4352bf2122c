import type { Translator } from '#contract/messages/translator.ts'

const runs = /\n(?:[^\S\n]*\n){4,}/g

/**
 * Replaces long runs of empty lines by their number, in texts by which a person decides: they would push what follows
 * out of sight.
 */
export const countEmptyLines = (t: Translator, text: string): string =>
  text.replace(runs, (run) => {
    const count = run.split('\n').length - 2
    return `\n⋮ ${t('chat.diff.emptyLines', { count, countText: count.toLocaleString(t.locale) })}\n`
  })
