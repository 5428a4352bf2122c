/*
 * Renders React content through `markHiddenText` and checks what the DOM then holds: hidden
 * characters are written out in titles and plain text, while a textarea and an editable span keep
 * theirs. The observer starts before the first draw, so each result comes from its reaction to a
 * mutation.
 */
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test } from 'vitest'
import { markHiddenText } from './mark-hidden-text.ts'

test('a page names what its texts hide, also when they change, and leaves fields alone', async () => {
  const element = document.body.appendChild(document.createElement('div'))
  const root = createRoot(element)
  const stop = markHiddenText(document)
  onTestFinished(() => {
    stop()
    root.unmount()
    element.remove()
  })
  const draw = (name: string) =>
    act(async () =>
      root.render(
        <p title={name}>
          <b>{name}</b> and {name}
          <textarea defaultValue={name} />
          <span contentEditable suppressContentEditableWarning>
            {name}
          </span>
        </p>,
      ),
    )
  const shown = () => {
    const [paragraph, bold] = [element.querySelector('p')!, element.querySelector('b')!]
    // The text after the bold part is two nodes, " and " and then the name, hence two steps to the
    // side.
    return [paragraph.title, bold.textContent, bold.nextSibling!.nextSibling!.textContent]
  }
  await draw('a\u202Eb')
  // Polled, because a mutation observer gets its records only after the change.
  await expect.poll(shown).toEqual(['a<U+202E>b', 'a<U+202E>b', 'a<U+202E>b'])
  expect([element.querySelector('textarea')!.value, element.querySelector('span')!.textContent]).toEqual([
    'a\u202Eb',
    'a\u202Eb',
  ])
  await draw('plain')
  await expect.poll(shown).toEqual(['plain', 'plain', 'plain'])
  await draw('c\u200Bd')
  await expect.poll(shown).toEqual(['c<U+200B>d', 'c<U+200B>d', 'c<U+200B>d'])
})
