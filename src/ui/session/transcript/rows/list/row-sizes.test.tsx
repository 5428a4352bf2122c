/*
 * Checks in a laid-out page that a row holds its earlier height while its picture is missing, and
 * gives it up after a change. Each case opens a locked row, sees 300 pixels, applies its change
 * and waits for the new height.
 */
import { afterEach, expect, test } from 'vitest'
import { frames } from '../testing/test-page.tsx'
import { lockUntilLoaded, observeRowSizes } from './row-sizes.ts'

const picture = (width: number, height: number) =>
  URL.createObjectURL(
    new Blob([`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`], {
      type: 'image/svg+xml',
    }),
  )

/** A row whose picture is still to come, and which was 300 pixels high before. */
function openRow() {
  const row = document.createElement('div')
  // Far below everything, where pictures aren't loaded yet.
  Object.assign(row.style, { position: 'absolute', top: '90000px', width: '400px' })
  const image = new Image()
  // An inline image would add line spacing below itself, and the row would exceed 120.
  image.style.display = 'block'
  // Set before the source, or loading could start at once and leave nothing to lock for.
  image.loading = 'lazy'
  image.src = picture(100, 120)
  row.append(image)
  document.body.append(row)
  observeRowSizes(row)
  lockUntilLoaded(row, () => 300)
  return { row, image }
}

afterEach(() => document.body.replaceChildren())

test.each<{ name: string; change: (row: HTMLElement, image: HTMLImageElement) => void; height: number }>([
  { name: 'nothing happens', change: () => {}, height: 300 },
  { name: 'its picture arrives', change: (_, image) => (image.loading = 'eager'), height: 120 },
  { name: 'its text wraps anew', change: (row) => (row.style.width = '200px'), height: 0 },
  { name: 'its content needs more room', change: (row) => (row.style.paddingTop = '500px'), height: 500 },
  { name: 'somebody closes a part of it', change: (row) => row.click(), height: 0 },
])('a row keeps its height while its picture is on the way, until $name', async ({ change, height }) => {
  const { row, image } = openRow()
  await frames(3)
  expect(row.offsetHeight).toBe(300)
  change(row, image)
  await expect.poll(() => row.offsetHeight).toBe(height)
})
