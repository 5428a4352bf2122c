/*
 * These tests draw code blocks in a real browser and read computed styles, sizes and accessible
 * names, because theme variables, wrapping and labels only come together there. The theme is
 * applied to the root element, outside of what is rendered, and the clipboard is spied on, so both
 * are put back after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { applyThemeVariables } from '#ui/shell/theme/apply/apply-theme.ts'
import { CodeBlockContext } from './code-block-context.ts'
import { CodeBlock, CodeBlockCopyButton } from './code-block.tsx'
import { SlotFontsContext } from './slot-fonts.ts'

afterEach(() => {
  vi.restoreAllMocks()
  document.documentElement.removeAttribute('class')
  document.documentElement.removeAttribute('style')
})

/**
 * Undefined as long as no span holds exactly this text. Plain code has no spans, so a poll can
 * wait on this while the grammar is loading.
 */
const colorOf = (text: string) => {
  const token = [...document.querySelectorAll('code span')].find((span) => span.textContent === text)
  return token && getComputedStyle(token).color
}

test('another theme recolours highlighted code without drawing it anew', async () => {
  applyThemeVariables(document.documentElement, { baseClass: 'dark', vars: {} })
  await render(
    <SlotFontsContext value={{ comment: { font_style: 'italic' } }}>
      <CodeBlock code={'// why\nreturn 1'} language="ts" />
    </SlotFontsContext>,
  )
  await expect.poll(() => colorOf('return')).toBe('rgb(209, 146, 206)')
  const comment = document.querySelector('code span')!
  expect(getComputedStyle(comment).fontStyle).toBe('italic')
  applyThemeVariables(document.documentElement, { baseClass: 'light', vars: {} })
  // Read at once, without a poll: the colour is a style variable, so nothing has to be tokenized
  // or rendered first. That the old span is still connected shows the same.
  expect(colorOf('return')).toBe('rgb(149, 52, 144)')
  expect(comment.isConnected).toBe(true)
  expect(document.querySelector('code')!.textContent).toBe('// why\nreturn 1')
})

test('long lines wrap when asked to', async () => {
  // Five characters 400 times make one line of 2,000, far wider than the `pre`. The language has
  // no grammar, so the text stays plain and the test waits for none.
  const screen = await render(<CodeBlock code={'word '.repeat(400)} language="klingon" />)
  const code = document.querySelector('pre')!
  expect(code.scrollWidth).toBeGreaterThan(code.clientWidth)
  await screen.getByRole('button', { name: 'Wrap long lines' }).click()
  expect(code.scrollWidth).toBe(code.clientWidth)
  await expect
    .element(screen.getByRole('button', { name: 'Disable line wrap' }))
    .toHaveAttribute('aria-pressed', 'true')
})

test('the copy button says what became of the copy', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const heard: string[] = []
  const screen = await render(
    <CodeBlockContext value={{ code: 'all', wrapped: false, toggleWrap: () => {} }}>
      <CodeBlockCopyButton
        timeout={300}
        onCopy={() => heard.push('copied')}
        onError={(error) => heard.push(error.message)}
      />
    </CodeBlockContext>,
  )
  const button = screen.getByRole('button')
  // A poll on a busy machine would miss the short while for which the name is another.
  const names: (string | null)[] = []
  new MutationObserver(() => names.push(button.element().ariaLabel)).observe(button.element(), { attributes: true })
  await button.click()
  await expect.poll(() => names).toContain('Copied')
  expect(write).toHaveBeenCalledWith('all')
  // The name has to fall back before the second press, or a late "Copied" could pass for its
  // outcome.
  await expect.element(button).toHaveAccessibleName('Copy code')
  write.mockRejectedValue(new Error('refused'))
  await button.click()
  // The caller hears the button's own message, not the "refused" of the clipboard.
  await expect.poll(() => heard).toEqual(['copied', 'Copy failed'])
  await expect.element(button).toHaveAccessibleName('Copy code')
})
