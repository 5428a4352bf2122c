/*
 * Draws Markdown in a real browser page and checks what a reader can see and do: which elements
 * appear, what has focus, how high the text stands. Each test renders its own text and finds the
 * parts by role, visible text or selector. Contexts play the page around the text, such as the
 * owner of the source who takes a tick. Checks that poll allow for drawing that comes after the
 * first render.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { HeadingExtraContext, HeadingLinkContext } from './headings.tsx'
import { Markdown } from './markdown.tsx'
import { TaskToggleContext } from './task-list.tsx'

test('nothing in a text comes alive', async () => {
  const alert = vi.spyOn(window, 'alert').mockImplementation(() => {})
  const attacks = [
    '[one](javascript:alert(1)) <a href="javascript:alert(1)">two</a>',
    '<img src=x onerror="alert(1)"><svg onload="alert(1)">',
    '<script>alert(1)</script>',
    '\\(\\href{javascript:alert(1)}{three}\\) \\(\\htmlData{x=y}{z}\\)',
  ]
  const { container } = await render(<Markdown source={attacks.join('\n\n')} />)
  // Waits for the formula, so that the counts below also cover what it draws.
  await expect.poll(() => container.querySelector('.katex')).not.toBeNull()
  expect(container.querySelectorAll('a, img, script, [onload], [onerror]')).toHaveLength(0)
  expect(container.textContent).toContain('<script>alert(1)</script>')
  for (const text of ['one', 'two']) await userEvent.click(page.getByText(text, { exact: true }))
  expect(alert).not.toHaveBeenCalled()
})

test('an image of another machine waits until the person asks for it', async () => {
  const address = `${window.location.origin}/chart.png?read=1`
  const dot = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA='
  const source = `[![Chart](${address})](https://example.com) ![Dot](${dot})`
  const { container, rerender } = await render(<Markdown source={source} />)
  const shownImages = () => Array.from(container.querySelectorAll('img'), ({ src }) => src)
  await expect.element(page.getByText('Chart')).toBeVisible()
  expect(shownImages()).toEqual([dot])
  await userEvent.click(page.getByRole('button', { name: `Show image from ${window.location.host}` }))
  await expect.poll(shownImages).toEqual([address, dot])
  // A new key makes React mount the component afresh, so what the person allowed has to outlive
  // the component's own state.
  await rerender(<Markdown key="again" source={source} />)
  expect(shownImages()).toEqual([address, dot])
})

test('a megabyte of brackets is shown as it is', async () => {
  const source = '['.repeat(1_000_000)
  const { container } = await render(<Markdown source={source} />)
  expect(container.textContent).toBe(source)
})

test('of a long text that is shown as it is, only the lines in sight are laid out', async () => {
  // Quotes nested 200 deep make the text fall back to plain parts of 100 lines each, so 1000 lines
  // give ten parts.
  const tooDeep = '>'.repeat(200)
  const source = tooDeep + `${'A line that needs more than one row. '.repeat(10)}\n`.repeat(1000)
  const { container } = await render(<Markdown source={source} />)
  expect(container.textContent).toBe(source)
  const parts = container.querySelector('[data-slot=markdown] > div')!
  const rowsOf = (part: Element | null) =>
    part!.getBoundingClientRect().height / Number.parseFloat(getComputedStyle(part!).lineHeight)
  // Lines of 370 letters wrap, so the first part, once laid out, stands higher than its 100 lines.
  // The last part is out of sight and keeps its placeholder of `100lh`, which measures as 100
  // rows.
  await expect.poll(() => rowsOf(parts.firstElementChild)).toBeGreaterThan(150)
  expect(rowsOf(parts.lastElementChild)).toBeCloseTo(100, 0)
})

test('a task shows its new tick while the source changes, and can’t be ticked meanwhile', async () => {
  const onToggle = vi.fn<(line: number, ticked: boolean) => void>()
  function Notes({ isReadOnly = false }) {
    const [pending, setPending] = useState<ReadonlySet<number>>(new Set())
    const toggle = {
      pending,
      onToggle(line: number, ticked: boolean) {
        onToggle(line, ticked)
        // The source never changes here, so the line stays pending and the box shows the opposite
        // of its `[ ]`.
        setPending(new Set([line]))
      },
    }
    return (
      <TaskToggleContext value={isReadOnly ? null : toggle}>
        <Markdown source={'Today:\n\n- [x] Build\n- [ ] Ship it\n  - [ ] Docs'} />
      </TaskToggleContext>
    )
  }
  const { rerender } = await render(<Notes />)
  const box = page.getByRole('checkbox', { name: 'Ship it', exact: true })
  await userEvent.click(box)
  // Lines count from 1, blank ones included: `Today:` is 1, `Build` is 3 and `Ship it` is 4.
  expect(onToggle.mock.calls).toEqual([[4, true]])
  await expect.element(box).toBeChecked()
  await expect.element(box).toBeDisabled()
  await expect.element(page.getByRole('checkbox', { name: 'Docs' })).toBeEnabled()

  await rerender(<Notes isReadOnly />)
  await expect.element(box).not.toBeChecked()
  await expect.element(page.getByRole('checkbox', { name: 'Build' })).toBeDisabled()
})

test('headings offer their link and what the page adds, when they have a name', async () => {
  await render(
    <HeadingLinkContext value={(slug) => `note#${slug}`}>
      <HeadingExtraContext value={(slug, line) => <i>{`${slug} at ${line}`}</i>}>
        <Markdown source={'# First steps!\n\n## First steps\n\n### ***'} />
      </HeadingExtraContext>
    </HeadingLinkContext>,
  )
  const headings = page.getByRole('heading').elements()
  // Slugs drop punctuation, so both names become `first-steps` and the second gets `-1`. Of `***`
  // nothing is left, and a heading without a slug gets neither button nor extra.
  expect(headings.map(({ dataset, textContent }) => [dataset.headingSlug, textContent])).toEqual([
    ['first-steps', 'First steps!first-steps at 1'],
    ['first-steps-1', 'First stepsfirst-steps-1 at 3'],
    [undefined, '***'],
  ])
  expect(page.getByRole('button', { name: 'Copy link to this section' }).elements()).toHaveLength(2)
})

test('footnotes lead to and fro inside their text, and leave the address alone', async () => {
  const address = window.location.href
  await render(
    <>
      <Markdown source={'Other[^1]\n\n[^1]: Not this'} />
      <Markdown source={'Claim[^1]\n\n[^1]: Source'} />
    </>,
  )
  // Both texts use the label `1`, so `nth(1)` picks the link of the second; shared ids could lead
  // to `Not this`.
  await userEvent.click(page.getByRole('link', { name: '1', exact: true }).nth(1))
  expect(document.activeElement?.textContent).toContain('Source')
  await userEvent.click(page.getByRole('link', { name: 'Back to mention 1' }).nth(1))
  expect(document.activeElement?.closest('p')?.textContent).toBe('Claim1')
  expect(window.location.href).toBe(address)
})
