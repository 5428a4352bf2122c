/*
 * Renders the loading picture in a browser and checks it against the markup of the entry document
 * and against the reduced-motion setting.
 */
import { expect, onTestFinished, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { emulateReducedMotion } from '#ui/components/testing/real-input.ts'
import entryDocument from '../../index.html?raw'
import { BootFallback } from './boot-fallback.tsx'

test('the entry document shows the same picture before any script runs', async () => {
  const { container } = await render(<BootFallback />)
  const picture = new DOMParser().parseFromString(entryDocument, 'text/html').querySelector('#root')
  // Drops only blanks that touch a tag, so the indentation of the HTML doesn't count but spaces
  // between words do.
  const withoutBlanks = (element: Element | null) => element?.innerHTML.replace(/>\s+|\s+</g, (blank) => blank.trim())
  expect(withoutBlanks(picture)).toBe(withoutBlanks(container))
})

test('its sky stands still for a person who wants that', async () => {
  const { container } = await render(<BootFallback />)
  const sky = container.querySelector('.sky-stars')!
  expect(sky.getAnimations()).toHaveLength(1)
  // Registered before the switch, so a failed expectation can't leave it on for later tests.
  onTestFinished(() => emulateReducedMotion(false))
  await emulateReducedMotion(true)
  expect(sky.getAnimations()).toEqual([])
})
