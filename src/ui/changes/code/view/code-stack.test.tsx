import { QueryClientProvider } from '@tanstack/react-query'
import { Suspense, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ChangedFileDiff } from '#common/git/diffs.ts'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import '#ui/shell/theme/base.css'
import { CodeFindBar } from '../find/find-bar.tsx'
import type { UnheldItem } from '../find/find-state.ts'
import { useCodeFind, useUnheldMatches } from '../find/use-code-find.ts'
import { buildFileDiff, buildPlaceholderDiff } from '../patch/file-diffs.ts'
import { createFullTexts } from '../patch/full-texts.ts'
import type { SelectionSurface } from '../selection-surface.ts'
import { createCodeSelection } from '../selection/code-selection.ts'
import type { ViewerItem } from '../viewer-item.ts'
import { DrawnCodeStack as CodeStack, type RenderedItemsReport } from './drawn-code-stack.tsx'

const lineCount = 6000
const textOf = (eleven: string, eol = '\n') =>
  Array.from({ length: lineCount }, (_, at) => (at === 10 ? eleven : `const line${at + 1} = ${at + 1}`) + eol).join('')

const fileAt = (index: number): ChangedFileDiff => ({
  path: `src/file-${index}.ts`,
  status: 'modified',
  additions: 1,
  deletions: 1,
  hunks: [
    {
      header: '@@ -10,3 +10,3 @@',
      body: ' const line10 = 10\n-const old = 1\n+const fresh = 1\n const line12 = 12',
    },
  ],
})

/**
 * Files listed in `unheld` get a placeholder diff, and find knows their matches just as a count.
 */
async function openStack(count: number, unheld: UnheldItem[] = []) {
  const files = Array.from({ length: count }, (_, index) => fileAt(index))
  // A mock, so that a test can count how often files are read.
  const readContents = vi.fn<(file: { path: string }) => Promise<never>>(
    async ({ path }) =>
      ({
        path,
        oldContent: { kind: 'text', text: textOf('const old = 1') },
        newContent: { kind: 'text', text: textOf('const fresh = 1') },
      }) as never,
  )
  const texts = createFullTexts({
    findFile: (name) => files.find(({ path }) => path === name),
    readContents,
    readWholeDiff: async () => undefined,
    onStaleDiff: () => {},
    onNewText: () => {},
  })
  const items: ViewerItem[] = files.map((file) => ({
    id: file.path,
    type: 'diff',
    version: 1,
    fileDiff: unheld.some(({ itemId }) => itemId === file.path)
      ? buildPlaceholderDiff(file, 'working')
      : buildFileDiff(file, 'working')!,
  }))
  // Made outside the component, so it stays the same over renders and the tests can reach it.
  const selection = createCodeSelection()
  let surface: SelectionSurface | undefined
  let report: RenderedItemsReport | undefined
  // The surface is kept twice: in the state, so that find renders again once it is there, and in
  // the outer variable for the tests.
  function View() {
    const [shown, setShown] = useState<SelectionSurface>()
    const controls = useCodeFind({ kind: 'stack', offersScope: true, surface: shown, selection, items, texts })
    useUnheldMatches(controls, unheld)
    return (
      <div ref={controls.areaRef} style={{ position: 'relative', height: 600, width: 900 }}>
        <CodeFindBar controls={controls} />
        <Suspense>
          <CodeStack
            label="Changes"
            items={items}
            split={false}
            wrap={false}
            texts={texts}
            selection={selection}
            armedEditor={() => undefined}
            onSurface={(next) => {
              surface = next
              setShown(next)
            }}
            onRendered={(next) => (report = next)}
          />
        </Suspense>
      </div>
    )
  }
  // Settings that the view writes go to a map made for this one render.
  const stored = new Map<string, string>()
  const client = fakeClient({
    app: {
      getSettings: async () => Array.from(stored, ([key, value]) => ({ key, value })),
      setSetting: async (key: string, value: string) => void stored.set(key, value),
    },
  })
  const screen = await render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider value={client}>
        <TooltipProvider>
          <View />
        </TooltipProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  // Callbacks of the view fill `surface` and `report`, so neither may be used before the first
  // items are reported.
  await expect.poll(() => report?.itemIds.length ?? 0).toBeGreaterThan(0)
  // Answers the first drawn row of the item that contains the text, or undefined while there is
  // none. The rows are in the host's shadow root, which a query from the document doesn't enter.
  const rowOf = (itemId: string, text: string) =>
    [
      ...(surface!
        .hosts()
        .find((host) => host.itemId === itemId)
        ?.element.shadowRoot?.querySelectorAll<HTMLElement>('[data-content] > [data-line]') ?? []),
    ].find(({ textContent }) => textContent.includes(text))
  return { screen, surface: surface!, selection, items, readContents, rowOf, report: () => report! }
}

/** What a copy by the keys puts on the clipboard at once. */
async function copy(root: HTMLElement): Promise<string | undefined> {
  // `onCopy` ignores the event unless the focus is in the root.
  root.focus()
  const data = new DataTransfer()
  const event = new ClipboardEvent('copy', { clipboardData: data, bubbles: true, cancelable: true })
  root.dispatchEvent(event)
  // Undefined means that nobody took the copy; an empty text can mean that it was taken and is
  // still being read.
  return event.defaultPrevented ? data.getData('text/plain') : undefined
}

test('of thousands of files only the visible ones are drawn, and a jump leads to any of them', async () => {
  const { surface, report, rowOf } = await openStack(3000)
  // A loose bound: the view is 600 pixels high and has room for a few files, whatever their total.
  expect(report().itemIds.length).toBeLessThan(30)
  const last = 'src/file-2999.ts'
  surface.revealPosition({ itemId: last, side: 'new' }, { line: 11, column: 0 }, { align: 'center', focus: true })
  await expect.poll(() => rowOf(last, 'fresh')).toBeTruthy()
  // Only the first file is outside: the jump brought the last one into view and left the first
  // behind.
  await expect.poll(() => report().findOutside([last, 'src/file-0.ts'])).toEqual(['src/file-0.ts'])
})

test('a drag selects code across rows, and a copy has the lines of that side alone', async () => {
  const { surface, selection, rowOf } = await openStack(3)
  const id = 'src/file-0.ts'
  await expect.poll(() => rowOf(id, 'fresh')).toBeTruthy()
  const [first, last] = [rowOf(id, 'line10')!, rowOf(id, 'line12')!].map((row) => row.getBoundingClientRect())
  const at = (box: DOMRect, x: number) => ({ clientX: x, clientY: box.top + box.height / 2 })
  // `composed` lets the press leave the shadow root and reach the listener on the surface's root.
  // `onPress` also insists on the primary pointer and button 0.
  const press = { bubbles: true, composed: true, cancelable: true, isPrimary: true, pointerId: 1, button: 0 }
  // The browser's own method throws for a pointer id that belongs to no active pointer.
  vi.spyOn(surface.root, 'setPointerCapture').mockImplementation(() => {})
  rowOf(id, 'line10')!.dispatchEvent(new PointerEvent('pointerdown', { ...press, ...at(first!, first!.left) }))
  surface.root.dispatchEvent(new PointerEvent('pointermove', { ...press, ...at(last!, last!.right - 2) }))
  surface.root.dispatchEvent(new PointerEvent('pointerup', press))
  expect(selection.current()).toMatchObject({ doc: { itemId: id, side: 'new' }, anchor: { line: 10, column: 0 } })
  expect(CSS.highlights.get('orvane-code-selection')?.size).toBe(3)
  // A press with Control has to leave the selection as it is, which the copy below confirms.
  const secondary = new PointerEvent('pointerdown', { ...press, ...at(last!, last!.left), ctrlKey: true })
  rowOf(id, 'line12')!.dispatchEvent(secondary)
  expect(await copy(surface.root)).toBe('const line10 = 10\nconst fresh = 1\nconst line12 = 12')
})

test('lines that are not loaded are read for the copy', async () => {
  const { surface, selection, readContents } = await openStack(2)
  const written: string[] = []
  // The item holds a promise of the text, so `written` grows only after the file has been read.
  vi.spyOn(navigator.clipboard, 'write').mockImplementation(async ([item]) => {
    written.push(await (await item!.getType('text/plain')).text())
  })
  const doc = { itemId: 'src/file-1.ts', side: 'new' } as const
  // Runs from the first line to an end that isn't known yet, while just the hunk is held.
  selection.set({ doc, anchor: { line: 1, column: 0 }, active: { line: Infinity, column: Infinity } })
  // The event is taken but gets no text; that follows through `navigator.clipboard`.
  expect(await copy(surface.root)).toBe('')
  await expect.poll(() => written).toEqual([textOf('const fresh = 1')])
  expect(readContents).toHaveBeenCalledOnce()
  // The text is held by now, so the same copy is written within the event.
  expect(await copy(surface.root)).toBe(textOf('const fresh = 1'))

  // Over plain HTTP a page has no clipboard of its own.
  vi.spyOn(navigator, 'clipboard', 'get').mockReturnValue(undefined as never)
  // This way of copying takes the text from a focused textarea, so its value is read at the moment
  // of the command.
  const copied = vi.spyOn(document, 'execCommand').mockImplementation(() => {
    written.push((document.activeElement as HTMLTextAreaElement).value)
    return true
  })
  selection.copy()
  await expect.poll(() => copied.mock.calls).toEqual([['copy']])
  // Both ways have to give the same text.
  expect(written[1]).toBe(written[0])
  vi.restoreAllMocks()
})

test('find counts, leads to each match, and to files that are not read', async () => {
  const unread = 'src/file-2.ts'
  const { screen, surface, selection, rowOf } = await openStack(3, [{ itemId: unread, count: 4 }])
  await expect.poll(() => rowOf('src/file-0.ts', 'fresh')).toBeTruthy()
  surface.root.focus()
  await userEvent.keyboard('{Control>}f{/Control}')
  const field = screen.getByRole('textbox', { name: 'Find in this view' })
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('FRESH')
  // The two files that are held have one match each and the unread one adds its count of 4, which
  // makes 6. Case doesn't matter yet, so the capitals match.
  await expect.element(screen.getByText('1 of 6', { exact: true })).toBeVisible()
  // In 'const fresh = 1' the match begins at column 6.
  expect(selection.current()).toMatchObject({ doc: { itemId: 'src/file-0.ts' }, anchor: { line: 11, column: 6 } })
  await expect.poll(() => CSS.highlights.get('orvane-code-current-match')?.size).toBe(1)
  await userEvent.keyboard('{Enter}')
  await expect.element(screen.getByText('2 of 6', { exact: true })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  // Matches 1 and 2 are in the files that are held, so the third is the first of the unread file.
  await expect.element(screen.getByText('3 of 6', { exact: true })).toBeVisible()
  await screen.getByRole('button', { name: 'Match case (Alt+C)' }).click()
  // With case regarded, 'FRESH' is in neither of the files that are held, and the 4 given for the
  // unread one remain.
  await expect.element(screen.getByText('1 of 4', { exact: true })).toBeVisible()
  // The click on the button took the focus, and Escape is meant for the field.
  await field.click()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => CSS.highlights.has('orvane-code-match')).toBe(false)
  await expect.element(field).not.toBeInTheDocument()
})

test('an expression that takes for ever ends with the next key', async () => {
  const { screen, surface } = await openStack(2)
  surface.root.focus()
  await userEvent.keyboard('{Control>}f{/Control}')
  await screen.getByRole('button', { name: 'Use regular expression (Alt+R)' }).click()
  const field = screen.getByRole('textbox', { name: 'Find in this view' })
  await field.fill('(')
  await expect.element(screen.getByRole('alert')).toHaveTextContent(/^Invalid regular expression: /)
  // No line of these files ends with a semicolon, so the nested repetition tries a great many ways
  // to split the words before it fails.
  await field.fill('^(\\w+\\s?)+;$')
  // Entered without waiting for the search before it, which must not hold this one up; 'fresh' is
  // once in each of the two files.
  await field.fill('fre.h')
  await expect.element(screen.getByText('1 of 2', { exact: true })).toBeVisible()
})

test('whoever reads code scrolls it with the keys', async () => {
  // A hundred files make the content high enough for the 10,000 pixels asked of End.
  const { surface } = await openStack(100)
  const { root, scroller } = surface
  root.focus()
  // Each key starts where the one before it left off, so Home has a way to go back.
  for (const [key, isThere] of [
    ['{PageDown}', (top: number) => top > 400],
    ['{End}', (top: number) => top > 10_000],
    ['{Home}', (top: number) => top === 0],
  ] as const) {
    await userEvent.keyboard(key)
    await expect.poll(() => isThere(scroller!.scrollTop)).toBe(true)
  }
})
