/*
 * Renders a long reason in a narrow host and checks that it wraps instead of being cut off.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, test } from 'vitest'
import '#ui/shell/theme/base.css'
import { ToastItemList } from './toast-item-list.tsx'

test('the reason that an item gives is shown to its end', () => {
  const host = document.body.appendChild(document.createElement('div'))
  host.style.width = '200px'
  const reason = 'This repository has no commits yet. Make a first commit, then start the task.'
  // Renders at once, so the spans exist when the next line looks for them.
  flushSync(() => createRoot(host).render(<ToastItemList items={[{ primary: reason }]} />))
  const text = [...host.querySelectorAll('span')].find((span) => span.textContent === reason && !span.children.length)!
  // An inline span has a `clientWidth` of 0; the host's width then serves as the limit.
  expect(text.scrollWidth).toBeLessThanOrEqual(text.clientWidth || 200)
  expect(text.getBoundingClientRect().height).toBeGreaterThan(30)
})
