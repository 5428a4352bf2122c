import { findHidden } from '#common/text/hidden-characters.ts'

const mark = 'data-hidden'

/** Each mark stands before its character, which is kept: columns, edits and copies are those of the file. */
export const hiddenMarkStyles = `
  [${mark}] { unicode-bidi: isolate; }
  [${mark}]::before {
    margin-inline: 1px;
    padding-inline: 2px;
    border-radius: 2px;
    background: oklch(var(--status-warning));
    color: oklch(var(--content-on-accent));
    content: attr(${mark});
  }
  /* An editor reckons where its caret stands from the text alone. */
  [contenteditable] [${mark}]::before {
    position: absolute;
    inline-size: 4px;
    block-size: 1.2em;
    margin: 0;
    padding: 0;
    content: '';
    translate: -50%;
  }
`

/** Names the hidden characters of a drawn file, and keeps those that turn the order around from doing so. */
export function markHiddenCode({ shadowRoot }: HTMLElement): void {
  for (const column of shadowRoot?.querySelectorAll('[data-content]') ?? []) {
    if (findHidden(column.textContent).length === 0) continue
    const walker = document.createTreeWalker(column, NodeFilter.SHOW_TEXT)
    const texts: Text[] = []
    while (walker.nextNode()) texts.push(walker.currentNode as Text)
    for (const text of texts) if (!text.parentElement?.hasAttribute(mark)) markText(text)
  }
}

function markText(text: Text): void {
  for (const { index, length, name } of findHidden(text.data).toReversed()) {
    const character = text.splitText(index)
    character.splitText(length)
    const element = document.createElement('span')
    element.setAttribute(mark, name)
    character.replaceWith(element)
    element.append(character)
  }
}
