import type { PageElement } from '#common/browser/pages.ts'

const maxTextLength = 120

/** Puts a text on one line. A line break in a page's text could add lines of its own to the prompt. */
const fold = (text: string) => text.replace(/\s+/g, ' ').trim()
const cut = (text: string) => Array.from(text).slice(0, maxTextLength).join('')

/** The prompt for a comment on an element of a page. It is in English, because the agent reads it. */
export function formatBrowserCommentPrompt(
  element: PageElement,
  comment: string,
  screenshotPath: string | null,
): string {
  const [text, name] = [fold(element.text), fold(element.name)]
  return [
    `Browser comment on \`${fold(element.displayName)}\` at ${fold(element.url)}:`,
    comment.trim(),
    `- selector: \`${fold(element.selector)}\``,
    ...(element.components.length > 0 ? [`- components: ${element.components.map(fold).join(' › ')}`] : []),
    ...(element.source === null ? [] : [`- source: ${fold(element.source)}`]),
    ...(text !== '' && text !== name ? [`- text: "${cut(text)}"`] : []),
    ...(screenshotPath ? [`- screenshot: ${screenshotPath}`] : []),
  ].join('\n')
}
