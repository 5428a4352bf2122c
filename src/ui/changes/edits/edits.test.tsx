/*
 * Drives the editable code stack in a browser with real clicks and keys, over a "disk" that is
 * just a string. Every test but the first calls `openEditor`, which joins a real edit controller
 * to a `save` that compares hashes, and hands back levers for both sides: `type` and `click` act
 * as the person, `write`, `refresh` and `close` change what the view is given. Typing reaches the
 * controller through the renderer's callbacks, some time after the keys, so tests poll for an edit
 * before they save, write or close. Each call has its own disk, store of kept edits and selection.
 */
import { structuredPatch } from 'diff'
import { QueryClientProvider } from '@tanstack/react-query'
import { Suspense, useState } from 'react'
import { Toaster } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ChangedFileDiff } from '#common/git/diffs.ts'
import { editHash, type WriteFileRequest } from '#common/git/file-contents.ts'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import '#ui/shell/theme/base.css'
import { CodeFindBar } from '../code/find/find-bar.tsx'
import { useCodeFind } from '../code/find/use-code-find.ts'
import { buildFileDiff } from '../code/patch/file-diffs.ts'
import { createFullTexts } from '../code/patch/full-texts.ts'
import type { SelectionSurface } from '../code/selection-surface.ts'
import { createCodeSelection } from '../code/selection/code-selection.ts'
import type { ViewerItem } from '../code/viewer-item.ts'
// The view loads it on demand, and a test would wait for that as well.
import './drawn-editable-stack.tsx'
import { createEditController, type EditController } from './edit-controller.ts'
import { EditableCodeStack } from './editable-code-stack.tsx'
import { KeptEditOfFile } from './kept-edit-of-file.tsx'
import { createKeptEdits, keptEditsOf } from './kept-edits.ts'
import { UnsavedEditsBar } from './unsaved-edits.tsx'

const before = 'one\ntwo\nthree\nfour\nfive\nsix\nseven\neight\n'
const path = 'src/a.txt'

/** The working copy against the last commit. */
function diffOf(text: string): ChangedFileDiff {
  const hunks = structuredPatch('a', 'b', before, text, '', '', { context: 2 }).hunks.map((hunk) => ({
    header: `@@ -${hunk.oldStart},${hunk.oldLines} +${hunk.newStart},${hunk.newLines} @@`,
    body: hunk.lines.join('\n'),
  }))
  return { path, status: 'modified', additions: 1, deletions: 1, hunks }
}
const textOf = (line: string) => before.replace('two', line)

/** A view of one file, whose disk a test writes as an agent does. */
async function openEditor(kind: 'file' | 'diff') {
  // Differs from the commit from the start, so that the diff has something to show. An empty disk
  // stands for a file that is gone: `editTarget` then answers nothing.
  let disk = textOf('2')
  const saves: WriteFileRequest[] = []
  // `losesAnswers` lets a save reach the disk and then fail. `reading` holds back `readContents`
  // until it resolves.
  const network = { losesAnswers: false, reading: Promise.resolve() }
  const [onSaveFailed, onSetAside] = [vi.fn<(path: string, outcome: string) => void>(), vi.fn<(path: string) => void>()]
  const onRefused = vi.fn<(item: ViewerItem, reason: string) => void>()
  const kept = createKeptEdits(() => {})
  const edits = createEditController({
    async save(request) {
      // Noted before the check, so refused requests are in the list too. A refusal usually adds
      // more than one, since the controller tries again with its `base`, which this disk ignores:
      // it never merges, and refuses the second request as well.
      saves.push(request)
      if (editHash(disk) !== request.expectedHash) throw new Error('stale')
      // Written before the answer is lost. The controller then hears of a failure although the
      // disk has its text, which is the case that its unanswered hashes are for.
      disk = request.text
      if (network.losesAnswers) throw new Error('no answer')
      return { hash: editHash(disk) }
    },
    kept,
    // Only a stale hash is a refusal. `no answer` counts as a failure, after which the controller
    // can't know what the disk has.
    isRefusal: (err) => err instanceof Error && err.message === 'stale',
    onSaveFailed,
    onSetAside,
  })
  const texts = createFullTexts({
    findFile: () => ({ path, status: 'modified' }),
    async readContents() {
      await network.reading
      // `disk` is read after the wait, so a read that was held back answers with what is there
      // when it goes on.
      return { path, oldContent: { kind: 'text', text: before }, newContent: { kind: 'text', text: disk } }
    },
    readWholeDiff: async () => undefined,
    onStaleDiff: () => {},
    onNewText: () => {},
  })
  const selection = createCodeSelection()
  let version = 0
  const readItem = (): ViewerItem => {
    // Each read is a new item with a higher version, also when the text is the same, as when a
    // view reads its file again.
    version++
    if (kind === 'file') return { id: path, type: 'file', version, file: { name: path, contents: disk } }
    return { id: path, type: 'diff', version, fileDiff: buildFileDiff(diffOf(disk), 'working')! }
  }
  let surface: SelectionSurface | undefined
  let show = (_items: readonly ViewerItem[]) => {}
  function View() {
    const [items, setItems] = useState<readonly ViewerItem[]>(() => [readItem()])
    // Gives the tests the state setter, so that they can change the items from outside of React.
    // Until the first render, `show` does nothing.
    show = setItems
    const [shown, setShown] = useState<SelectionSurface>()
    const controls = useCodeFind({ kind: 'file', offersScope: false, surface: shown, selection, items, texts })
    return (
      <div ref={controls.areaRef} style={{ position: 'relative', height: 500, width: 800 }}>
        <CodeFindBar controls={controls} />
        <Suspense>
          <EditableCodeStack
            label="Changes"
            items={items}
            split={false}
            wrap={false}
            texts={texts}
            selection={selection}
            edits={edits}
            editTarget={({ id }) => (disk === '' ? undefined : id)}
            onRefused={onRefused}
            onSurface={(next) => {
              // Kept twice: the variable is for the helpers below, which look at the page outside
              // of a render, and the state draws the find bar anew once there is a surface.
              surface = next
              setShown(next)
            }}
            onRendered={() => {}}
          />
        </Suspense>
      </div>
    )
  }
  await render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider value={fakeClient({ app: { getSettings: async () => [] } })}>
        <TooltipProvider>
          <View />
        </TooltipProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  /** The rows of the text as it is now. */
  const rows = () =>
    [
      ...(surface?.hosts()[0]?.element.shadowRoot?.querySelectorAll<HTMLElement>('[data-content] > [data-line]') ?? []),
    ].filter(({ dataset }) => dataset.lineType !== 'change-deletion')
  // Rows of deleted lines are left out, so a diff answers with its new side only, like a file.
  // Before there is a surface the list is empty, which is why callers poll.
  const shownText = () => rows().map(({ textContent }) => textContent.replace(/\n$/, ''))
  // By its beginning, so that `three` still finds the line once it has become `three mine`.
  const rowOf = (text: string) => rows().find(({ textContent }) => textContent.startsWith(text))
  return {
    edits,
    kept,
    selection,
    saves,
    network,
    onSaveFailed,
    onSetAside,
    onRefused,
    shownText,
    /** Clicks into a line. */
    click: async (line: string) => {
      await expect.poll(() => rowOf(line)).toBeTruthy()
      await userEvent.click(rowOf(line)!)
    },
    disk: () => disk,
    /** The disk changes, and the view has read it again. */
    write: (text: string, collapsed = false) => {
      // Before `readItem`, which takes its text from the disk.
      disk = text
      show([{ ...readItem(), collapsed }])
    },
    refresh: () => show([readItem()]),
    // Takes the item out of the view while its editor may be open. The controller hears of it in
    // `onEditorFinish`, and keeps what is unsaved there.
    close: () => show([]),
    /** Clicks behind the text of a line, and types there. */
    type: async (line: string, keys: string) => {
      await expect.poll(() => rowOf(line)).toBeTruthy()
      // A click is lost on a line that is drawn anew just then.
      const arm = async () => {
        // An item is armed some time before its editor is attached. Later rounds of the poll then
        // only wait for the editor, and don't click again.
        if (!edits.isArmed(path)) await userEvent.click(rowOf(line)!)
        return edits.armedEditor(path)
      }
      await expect.poll(arm).toBeTruthy()
      const column = rowOf(line)!.textContent.replace(/\n$/, '').length
      const at = Number(rowOf(line)!.dataset.line)
      edits.arm(path, path, { line: at, character: column, takeTyped: () => '' })
      await userEvent.keyboard(keys)
    },
  }
}

beforeEach(() => void vi.restoreAllMocks())

test.each([
  { paths: ['src/a.txt'], discard: 'Discard edit' },
  { paths: ['src/a.txt', 'src/b.txt'], discard: 'Discard edits' },
])('what was typed into $paths is discarded once the person has agreed', async ({ paths, discard }) => {
  const edited = paths.map((each) => ({ itemId: each, path: each, isSaving: false }))
  const finishAll = vi.fn<EditController['finishAll']>(async () => paths.map(() => 'saved'))
  // Only what the bar needs. `editedItems` answers the same array each time, as the real
  // controller does between two changes.
  const edits = { editedItems: () => edited, onEditsChanged: () => () => {}, finishAll } as Partial<EditController>
  await render(
    <TooltipProvider>
      <UnsavedEditsBar edits={edits as EditController} />
    </TooltipProvider>,
  )
  await page.getByRole('button', { name: 'Discard' }).click()
  const question = page.getByRole('alertdialog')
  await expect.element(question).toHaveTextContent(paths.join(', '))
  expect(finishAll).not.toHaveBeenCalled()
  await question.getByRole('button', { name: discard }).click()
  // The files are named in the call, so only those that the question listed are discarded.
  expect(finishAll.mock.calls).toEqual([['reject', paths]])
})

test.each(['file', 'diff'] as const)(
  'in a %s, what is typed stays while an agent writes the file, is saved only over what it began from, and goes when it is discarded',
  async (kind) => {
    const { edits, saves, type, write, refresh, disk, onSaveFailed, shownText } = await openEditor(kind)
    await type('three', ' mine')
    await expect.poll(() => edits.editedItems()).toEqual([{ itemId: path, path, isSaving: false }])
    expect(await edits.saveItem(path)).toBe('saved')
    refresh()
    await type('three', '!')
    await expect.poll(() => edits.editedItems().length).toBe(1)
    expect(await edits.saveItem(path)).toBe('saved')
    expect(disk()).toBe(textOf('2').replace('three', 'three mine!'))
    expect(edits.editedItems()).toEqual([])
    // The second save expects what the first one left behind. That there are just two requests
    // also shows that neither had to be tried again.
    expect(saves.map(({ expectedHash }) => expectedHash)).toEqual([
      editHash(textOf('2')),
      editHash(textOf('2').replace('three', 'three mine')),
    ])

    await type('four', ' more')
    await expect.poll(() => edits.editedItems().length).toBe(1)
    const agents = disk().replace('2\n', 'agent\n')
    // The item has an unsaved edit, so `handItem` goes on with the content it handed out before,
    // and the agent's line doesn't reach the editor yet.
    write(agents)
    await expect.poll(shownText).toContain('four more')
    expect(await edits.saveItem(path)).toBe('refused')
    expect(onSaveFailed).toHaveBeenCalledWith(path, 'refused', expect.anything())
    expect(disk()).toBe(agents)
    expect(shownText()).toContain('four more')

    // The save was refused, so this also puts the edit into `kept`. The item is then no longer
    // armed and shows what the disk has.
    await edits.finishAll('reject')
    await expect.poll(shownText).toContain('agent')
    expect(shownText()).not.toContain('four more')
    expect(edits.editedItems()).toEqual([])

    // Nobody has typed since, so the editor follows the disk.
    await type('four', '{End}')
    // Arming made a new edit that nobody has typed into. The new text is handed to the editor, and
    // `onDocumentChange` takes it for the clean state instead of an edit.
    write(agents.replace('three', 'third'))
    await expect.poll(shownText).toContain('third mine!')
    write(agents)
    await expect.poll(shownText).toContain('three mine!')
    expect(edits.editedItems()).toEqual([])

    await type('four', ' at last')
    await expect.poll(() => edits.editedItems().length).toBe(1)
    expect(await edits.finishAll('accept')).toEqual(['saved'])
    expect(disk()).toBe(agents.replace('four', 'four at last'))
    await expect.poll(() => edits.armedEditor(path)).toBeUndefined()
    // Checked before `refresh`: the view's own item is still the one from before the save, and the
    // controller stands in for it with the text that the editor had.
    expect(shownText()).toContain('four at last')
    refresh()
    await expect.poll(shownText).toContain('four at last')
  },
)

test.each(['file', 'diff'] as const)(
  'in a %s, the caret stays at its word while an agent writes the file',
  async (kind) => {
    const { edits, type, write, disk, shownText } = await openEditor(kind)
    await type('three', '{End}')
    write(disk().replace('one', 'agent\none'))
    await expect.poll(shownText).toContain('agent')
    await userEvent.keyboard('!')
    await expect.poll(() => edits.armedEditor(path)?.getLineText(4)).toBe('three!')
  },
)

test('what is typed before the file is read stands where the person has clicked', async () => {
  const { click, network, selection, shownText } = await openEditor('diff')
  const { promise, resolve } = Promise.withResolvers<void>()
  // Set before the click, since `readContents` waits for the promise that it finds when it is
  // called.
  network.reading = promise
  await click('three')
  await userEvent.keyboard('my')
  resolve()
  await expect.poll(shownText).toContain('threemy')
  expect(selection.current()).toBeUndefined()
  await userEvent.keyboard(' own')
  await expect.poll(shownText).toContain('threemy own')
})

test('whoever leaves an editor by key stays at its line, and can still save', async () => {
  const { edits, selection, type, disk } = await openEditor('diff')
  await type('three', ' mine')
  await expect.poll(() => edits.editedItems().length).toBe(1)
  await userEvent.keyboard('{Escape}')
  expect(selection.current()?.active).toEqual({ line: 3, column: 'three mine'.length })
  // The focus is in no file's editor now, so the shortcut saves all items with unsaved edits.
  await userEvent.keyboard('{Control>}s{/Control}')
  await expect.poll(disk).toContain('three mine')
})

test('a file that was folded while somebody was in it follows the disk', async () => {
  const { edits, type, write, disk, shownText } = await openEditor('file')
  await type('three', '{End}')
  write(disk(), true)
  // Changes while the file is folded. It has no rows to look at then, so the text is read from the
  // editor itself.
  write(disk().replace('one', 'agent'), true)
  await expect.poll(() => edits.armedEditor(path)?.getLineText(1)).toBe('agent')
  write(disk())
  await expect.poll(shownText).toContain('agent')
})

test('a word that is being composed stays while an agent writes the file', async () => {
  const { edits, type, write, disk } = await openEditor('file')
  await type('three', '{End}')
  // Begins a composition through the browser's own protocol, as an input method does, and leaves
  // it open. Plain key presses would not compose.
  await cdp().send('Input.imeSetComposition', { text: 'にほん', selectionStart: 3, selectionEnd: 3 })
  write(disk().replace('one', 'agent'))
  // Gives the agent's text time to arrive while the word is still open. Without the wait, the word
  // could be finished before anything could disturb it.
  await pageAtRest()
  await cdp().send('Input.insertText', { text: '日本' })
  await expect.poll(() => edits.armedEditor(path)?.getLineText(3)).toBe('three日本')
  expect(edits.editedItems().length).toBe(1)
})

test('what was saved without an answer does not keep the next save from the file', async () => {
  const { edits, network, type, disk } = await openEditor('file')
  await type('three', ' mine')
  await expect.poll(() => edits.editedItems().length).toBe(1)
  network.losesAnswers = true
  expect(await edits.saveItem(path)).toBe('failed')
  network.losesAnswers = false
  await type('four', ' too')
  await expect.poll(() => edits.armedEditor(path)?.getLineText(4)).toBe('four too')
  // The first request expects the text from before the lost save, and is refused. The next one
  // expects the hash of the text with `three mine`, whose save got no answer, and that is what the
  // disk has.
  expect(await edits.saveItem(path)).toBe('saved')
  expect(disk()).toContain('three mine\nfour too\n')
})

test('an edit that is undone is none, and one whose file leaves the view can be taken up again', async () => {
  const { edits, kept, type, refresh, write, close, disk, onSetAside, shownText } = await openEditor('file')
  await type('three', 'x')
  await expect.poll(() => edits.editedItems().length).toBe(1)
  // The document is back at the version and the text that the disk has, so the edit no longer
  // counts.
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(() => edits.editedItems()).toEqual([])

  await type('three', ' kept')
  await expect.poll(() => edits.editedItems().length).toBe(1)
  close()
  await expect.poll(() => kept.list()).toMatchObject([{ path, baseHash: editHash(disk()) }])
  expect(onSetAside).toHaveBeenCalledExactlyOnceWith(path)
  expect(edits.editedItems()).toEqual([])

  refresh()
  // `take` removes the edit from the store, and the controller holds it until the new editor is
  // attached. Closing once more below shows that it is an ordinary edit again, which goes back
  // into the store.
  edits.resume(path, kept.take(path)!)
  await expect.poll(shownText).toContain('three kept')
  await expect.poll(() => edits.editedItems().length).toBe(1)
  close()
  await expect.poll(() => kept.list().length).toBe(1)

  // The agent has written the line above meanwhile: its text stays.
  write(disk().replace('2\n', 'agent\n'))
  edits.resume(path, kept.take(path)!)
  await expect.poll(shownText).toContain('three kept')
  expect(await edits.saveItem(path)).toBe('refused')
  expect(disk()).toContain('agent')
})

test.each(['file', 'diff'] as const)(
  'in a %s, an edit that an agent was faster than can be saved once its person has loaded the new version',
  async (kind) => {
    const { edits, kept, type, write, disk, shownText } = await openEditor(kind)
    await type('four', ' of mine')
    await expect.poll(() => edits.editedItems().length).toBe(1)
    // A line at the very top, away from `four`, so that the two changes can be merged when the
    // edit is resumed.
    const agents = disk().replace('one', 'agent\none')
    write(agents)
    expect(await edits.saveItem(path)).toBe('refused')
    await edits.finishAll('reject')
    await expect.poll(shownText).toContain('four')
    await expect.poll(shownText).toContain('agent')

    edits.resume(path, kept.take(path)!)
    await expect.poll(shownText).toContain('four of mine')
    await userEvent.keyboard('!')
    await expect.poll(shownText).toContain('four of mine!')
    expect(await edits.saveItem(path)).toBe('saved')
    expect(disk()).toBe(agents.replace('four', 'four of mine!'))

    await type('three', 'x')
    await expect.poll(() => edits.editedItems().length).toBe(1)
    await edits.finishAll('reject')
    // No save of this edit was refused, so discarding it leaves nothing behind to take up.
    expect(kept.list()).toEqual([])
  },
)

test('what is typed in place of something that was saved and undone is an edit again', async () => {
  const { edits, type } = await openEditor('file')
  await type('three', 'x')
  expect(await edits.saveItem(path)).toBe('saved')
  // The undo and the `y` bring the document back to the version number that was saved with
  // `threex`. Only comparing the texts shows that `threey` is something else.
  await userEvent.keyboard('{Control>}z{/Control}y')
  await expect.poll(() => edits.armedEditor(path)?.getLineText(3)).toBe('threey')
  expect(edits.editedItems().length).toBe(1)
})

test('an edit that was to go on in another view goes on in this one, where that stays, until it is saved', async () => {
  const { edits, kept, type, close, disk } = await openEditor('file')
  await type('three', ' mine')
  await expect.poll(() => edits.editedItems().length).toBe(1)
  edits.carry(path)
  // The item is armed already, so this changes nothing. It is the typing after it that takes back
  // the mark set by `carry`; the edit must neither end nor lose its text.
  edits.arm(path, path)
  await type('four', ' too')
  await expect.poll(() => edits.armedEditor(path)?.getLineText(4)).toBe('four too')
  expect(edits.editedItems().length).toBe(1)

  // Marked once more, and then saved without further typing. Closing must not keep it: the mark
  // alone doesn't make a saved text an unsaved one.
  edits.carry(path)
  expect(await edits.saveItem(path)).toBe('saved')
  expect(disk()).toContain('three mine\nfour too\n')
  close()
  await expect.poll(() => edits.armedEditor(path)).toBeUndefined()
  expect(kept.list()).toEqual([])
})

test.each(['file', 'diff'] as const)(
  'in a %s with both kinds of line ends nobody types, and whoever clicks into it hears why',
  async (kind) => {
    const { edits, write, click, onRefused, shownText } = await openEditor(kind)
    // One `\r\n` among lines that end with `\n`. An editor ends all lines alike and would change
    // lines that nobody touched.
    write(textOf('2').replace('three\n', 'third\r\n'))
    await expect.poll(() => shownText().some((line) => line.startsWith('third'))).toBe(true)
    await click('four')
    await expect.poll(() => onRefused.mock.lastCall?.[1]).toBe('other')
    expect(edits.isArmed(path)).toBe(false)
  },
)

test('what was typed into a file that is gone can be copied, or let go', async () => {
  const { edits } = await openEditor('file')
  const kept = keptEditsOf('/shop')
  // Put straight into the store of the same root that the component gets, as no editor can be
  // opened for a file that is gone.
  kept.keep({ path, text: 'precious', baseHash: '' })
  const props = { root: '/shop', path, itemId: path, edits, onCarryRefused: undefined }
  await render(
    <TooltipProvider>
      <KeptEditOfFile {...props} isEditable={false} />
      <Toaster />
    </TooltipProvider>,
  )
  await page.getByRole('button', { name: 'Copy text' }).click()
  await expect.element(page.getByText('Copied', { exact: true }).first()).toBeVisible()
  await page.getByRole('button', { name: 'Discard edit' }).click()
  expect(kept.list()).toEqual([])
  await page.getByRole('button', { name: 'Undo' }).click()
  expect(kept.list()).toMatchObject([{ path, text: 'precious' }])
})

test('the files that the person took away themselves take their edits along', async () => {
  const { edits, kept, type, close, onSetAside } = await openEditor('file')
  await type('three', 'x')
  await expect.poll(() => edits.editedItems().length).toBe(1)
  // Before `close`: the edit is marked as discarded by the time its editor ends, so it is neither
  // kept nor announced as set aside.
  edits.dropPaths([path])
  close()
  await expect.poll(() => edits.isArmed(path)).toBe(false)
  expect(kept.list()).toEqual([])
  expect(onSetAside).not.toHaveBeenCalled()
})

test.each(['file', 'diff'] as const)(
  'in a %s, find follows what is typed, and steps on from the caret',
  async (kind) => {
    const { edits, type } = await openEditor(kind)
    await type('one', '{Control>}f{/Control}')
    const field = page.getByRole('textbox', { name: 'Find in this view' })
    await field.fill('e')
    const count = (text: string) => expect.element(page.getByText(text, { exact: true })).toBeVisible()
    // One, three (2), five, seven (2), eight.
    await count('1 of 7')
    await type('one', '{Enter}eee')
    await count('1 of 10')
    expect(edits.armedEditor(path)?.getLineText(2)).toBe('eee')
    await type('three', '{F3}')
    // In front of the caret behind `three` are one match in `one`, three in `eee` and two in
    // `three`. The next is the seventh, in `five`, and the one after it the first in `seven`.
    await count('7 of 10')
    await userEvent.keyboard('{F3}')
    await count('8 of 10')
  },
)

test.each([
  { name: 'both kinds of line ends', text: (disk: string) => disk.replace('one\n', 'one\r\nagent\r\n') },
  { name: 'returns within its lines', text: (disk: string) => disk.replace('one\n', 'one\ragent\n') },
])('a file that gets $name while somebody is in it counts as no edit, and follows the disk', async ({ text }) => {
  const { edits, type, write, disk, shownText } = await openEditor('diff')
  const before = disk()
  await type('three', '{End}')
  write(text(before))
  await expect.poll(() => shownText().join('\n')).toContain('agent')
  // An edit that was counted by mistake would show up late, so the check below waits until the
  // page has settled.
  await pageAtRest()
  expect(edits.editedItems()).toEqual([])
  write(before.replace('four', 'fourth'))
  await expect.poll(shownText).toContain('fourth')
})

test('who stands in a file that goes sees that it is gone', async () => {
  const { edits, type, write, shownText } = await openEditor('diff')
  await type('three', '{End}')
  // The item stays in the view, but has no edit target any more. As nothing was typed, it is
  // disarmed, and the editor can't go on showing the old text.
  write('')
  await expect.poll(shownText).toEqual([])
  expect(edits.editedItems()).toEqual([])
})
