/*
 * Drives the chat composer in a browser against a back end whose answers each test chooses. Keys,
 * clipboard and drags go in; the tests then look at the draft, at the calls that send, and at the
 * page. Draft and page are checked apart because they differ on purpose: the page hides signs and
 * shows titles for links, while the draft keeps the plain text. Tests type right after
 * `renderChat` without a click, so they rely on the composer having the focus.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { cleanup, render } from 'vitest-browser-react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerMenuContent } from '#ui/components/menus/picker.tsx'
import '#ui/shell/theme/base.css'
import { prompt } from '../transcript/stream/testing/test-updates.ts'
import { renderChat, type TestChat } from './testing/test-chat.tsx'

afterEach(() => vi.restoreAllMocks())

const textbox = () => page.getByRole('textbox', { name: 'Prompt' })
const textOf = (chat: TestChat) => chat.sending!.draft.read().text
const sentTexts = (chat: TestChat) => chat.sendPrompt.mock.calls.map(([{ prompt: text }]) => text)

/**
 * Builds the event by hand, so that it can carry several types and files at once without touching
 * the system's clipboard. An event made by a script has no default action: what reaches the draft
 * was put there by the composer's own handler.
 */
function paste(data: Partial<Record<'text/plain' | 'text/html', string>>, files: File[] = []): void {
  const clipboardData = new DataTransfer()
  for (const [type, text] of Object.entries(data)) clipboardData.setData(type, text)
  for (const file of files) clipboardData.items.add(file)
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  textbox().element().dispatchEvent(event)
}

test.each([
  { way: 'Enter', send: () => userEvent.keyboard('{Enter}') },
  { way: 'the mouse', send: () => page.getByRole('button', { name: 'Send' }).click() },
])(
  'a prompt leaves the composer at once by $way, and the next one can be written before the answer comes',
  async ({ send }) => {
    const chat = await renderChat()
    const answer = Promise.withResolvers<unknown>()
    // Held open, so that the draft can't be empty below merely because the answer has come.
    chat.sendPrompt.mockReturnValue(answer.promise)
    // Shift+Enter writes a line break and doesn't send, hence the `\n` in the one prompt that is
    // expected.
    await userEvent.keyboard('Fix the login{Shift>}{Enter}{/Shift}and test it')
    await send()
    expect(textOf(chat)).toBe('')
    await userEvent.keyboard('Next')
    answer.resolve(undefined)
    expect(sentTexts(chat)).toEqual(['Fix the login\nand test it'])
    expect(textOf(chat)).toBe('Next')
  },
)

test.each([
  { layer: 'menu', Content: DropdownMenuContent },
  { layer: 'picker', Content: PickerMenuContent },
])('a $layer that was opened before the composer had loaded stays open', async ({ Content }) => {
  await render(
    <DropdownMenu>
      <DropdownMenuTrigger>Profile</DropdownMenuTrigger>
      <Content>
        <DropdownMenuItem>Open Work</DropdownMenuItem>
      </Content>
    </DropdownMenu>,
  )
  await page.getByRole('button', { name: 'Profile' }).click()
  const item = page.getByRole('menuitem', { name: 'Open Work' })
  await expect.element(item).toBeVisible()
  await renderChat()
  // The key goes to whatever has the focus. Had the composer taken it while loading, the menu's
  // item wouldn't get it.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(item).toHaveFocus()
})

test('the keys that send are those of the settings', async () => {
  // The value is JSON within a string, hence the two pairs of quotes.
  const getSettings = async () => [{ key: 'composer.sendKey', value: '"mod-enter"' }]
  const chat = await renderChat({ app: { getSettings } })
  await vi.waitFor(() => expect(chat.client).toBeDefined())
  // With this setting a plain Enter breaks the line and Control+Enter sends, so both words end up
  // in one prompt.
  await userEvent.keyboard('One{Enter}two{Control>}{Enter}{/Control}')
  expect(sentTexts(chat)).toEqual(['One\ntwo'])
})

test('Enter that ends the composition of an input method sends nothing', async () => {
  const chat = await renderChat()
  // Key events made by a script can't start a composition, so this asks the browser itself through
  // its DevTools protocol.
  await cdp().send('Input.imeSetComposition', { text: 'にほん', selectionStart: 3, selectionEnd: 3 })
  // An Enter that belongs to an input method can be told by `isComposing` or by the key code 229,
  // which browsers report for keys that an input method handles. One event of each kind is
  // dispatched, and neither may send.
  const enter = { key: 'Enter', bubbles: true, cancelable: true }
  textbox()
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { ...enter, isComposing: true }))
  textbox()
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { ...enter, keyCode: 229 }))
  // Ends the composition with its final text, so the Enter that follows is an ordinary one and
  // sends.
  await cdp().send('Input.insertText', { text: '日本' })
  expect(chat.sendPrompt).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}')
  expect(sentTexts(chat)).toEqual(['日本'])
})

test('the arrow keys lead through earlier prompts and back to what was being written', async () => {
  const chat = await renderChat({ log: [prompt('First'), prompt('Second'), prompt('Second')] })
  await expect.poll(() => page.getByRole('list').elements().length).toBe(0)
  await userEvent.keyboard('Mine{Home}{ArrowUp}')
  expect(textOf(chat)).toBe('Second')
  // `listWrittenPrompts` drops the repeated `Second`, so the first press reaches `First` and the
  // other finds nothing older. The stored text is still `Mine`: an earlier prompt is shown without
  // being saved over it.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}')
  expect([textOf(chat), chat.sending!.draft.storedText()]).toEqual(['First', 'Mine'])
  // Two steps lead back, from `First` to `Second` to `Mine`. The third press must change nothing.
  await userEvent.keyboard('{Control>}{End}{/Control}{ArrowDown}{ArrowDown}{ArrowDown}')
  expect(textOf(chat)).toBe('Mine')
  await userEvent.keyboard('{Home}{ArrowUp}{ArrowUp}')
  await page.getByRole('button', { name: 'Send' }).click()
  expect(sentTexts(chat)).toEqual(['First'])
  // Sending ends the walk through the history, so this press begins again at the newest prompt.
  // Going on from `First` would never reach `Second`.
  await userEvent.keyboard('{ArrowUp}')
  expect(textOf(chat)).toBe('Second')
})

test('whoever leaves the composer at an earlier prompt comes back to what was being written', async () => {
  const chat = await renderChat({ log: [prompt('First')] })
  await expect.poll(() => page.getByRole('list').elements().length).toBe(0)
  await userEvent.keyboard('Mine{Home}{ArrowUp}')
  expect(textOf(chat)).toBe('First')
  // Unmounts the composer. The draft outlives it, so its text can still be read.
  await cleanup()
  expect(textOf(chat)).toBe('Mine')
})

test('links to notes show their titles', async () => {
  const app = {
    // The link names a note but no task, so its title takes two answers: the task that the note
    // belongs to, then the notes of that task.
    resolveNoteTask: async () => ({ status: 'known', taskId: 'task' }) as const,
    getTaskContext: async () => ({ items: [{ id: 'ab12', title: 'How totals work' }] }) as never,
  }
  await renderChat({ app })
  await userEvent.keyboard('See orvane://note/ab12 first')
  await expect.element(page.getByRole('img', { name: 'How totals work' })).toBeVisible()
})

test('a suggestion is taken with Enter, and Escape closes the list alone', async () => {
  const commands = [{ name: 'plan' }, { name: 'review' }]
  const onEscape = vi.fn<() => void>()
  const notes = { kind: 'file', relPath: 'src/my notes.md' }
  const chat = await renderChat({
    agent: {
      getSessionCommands: async () => ({ commands: commands.map((command) => ({ description: '', ...command })) }),
    },
    app: { searchFiles: async () => ({ matches: [notes] }) as never },
  })
  // Listens on the document, outside the composer, and so hears an Escape only if the composer
  // lets it through.
  document.addEventListener('keydown', ({ key }) => key === 'Escape' && onEscape())
  await userEvent.keyboard('/')
  await expect.element(page.getByRole('option', { name: '/review' })).toBeVisible()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(textOf(chat)).toBe('/review ')

  await userEvent.keyboard('@not')
  await expect.element(page.getByRole('option', { name: 'my notes.md' })).toBeVisible()
  // With the list open, Escape closes it and goes no further. The next one finds no list and
  // reaches the document.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  expect(onEscape).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(onEscape).toHaveBeenCalledOnce()
  await userEvent.keyboard('{Backspace}{Backspace}{Backspace}{Backspace}@not')
  await page.getByRole('option', { name: 'my notes.md' }).click()
  // The path has a space in it, so it is written in quotes.
  expect(textOf(chat)).toBe('/review @"src/my notes.md" ')
  await expect.element(page.getByText('my notes.md')).toBeVisible()
})

test('no file that was found for the beginning of a name is taken for all of it', async () => {
  const matches = ['src/map.ts', 'src/main.ts'].map((relPath) => ({ kind: 'file', relPath }))
  // Answers for `ma` alone. Any other query stays open for good, so the list still has the matches
  // of `ma` when Enter comes.
  const searchFiles = ({ query }: { query: string }) =>
    query === 'ma' ? Promise.resolve({ matches }) : new Promise(() => {})
  const chat = await renderChat({ app: { searchFiles } })
  await userEvent.keyboard('@ma')
  await expect.element(page.getByRole('option', { name: 'map.ts' })).toBeVisible()
  // Of the two old matches only `src/main.ts` fits `main`, so Enter may take it before the new
  // search has answered.
  await userEvent.keyboard('in{Enter}')
  expect(textOf(chat)).toBe('@src/main.ts ')
  await userEvent.keyboard('@ma')
  await expect.element(page.getByRole('option', { name: 'map.ts' })).toBeVisible()
  // Neither old match fits `max`, so Enter takes none of them, and it doesn't send the unfinished
  // text either.
  await userEvent.keyboard('x{Enter}')
  expect(textOf(chat)).toBe('@src/main.ts @max')
  expect(chat.sendPrompt).not.toHaveBeenCalled()
})

/**
 * Has no name, like a picture from the clipboard. The name comes from the type: `image/png` gives
 * `pasted-png`.
 */
const picture = () => new File(['png'], '', { type: 'image/png' })

// Cells come as text, HTML and a picture at once, and there the text wins. The link loses the
// spaces around it, its capitals and the slash at its end.
test.each([
  { name: 'a picture is attached', data: {}, files: [picture()], text: '', attached: ['pasted-png'] },
  { name: 'an empty file is nothing', data: {}, files: [new File([], 'a.txt')], text: '', attached: [] },
  {
    name: 'cells of a spreadsheet are text',
    data: { 'text/plain': 'a\tb', 'text/html': '<table>' },
    files: [picture()],
    text: 'a\tb',
    attached: [],
  },
  {
    name: 'a link is written in one form',
    data: { 'text/plain': ' ORVANE://Task/AB/ ' },
    text: 'orvane://task/ab',
    attached: [],
  },
])('pasting: $name', async ({ data, files = [], text, attached }) => {
  const chat = await renderChat()
  paste(data, files)
  // Files are attached some time after the paste event has been handled, so this has to poll.
  await expect.poll(() => chat.sending!.draft.read().attachments.map(({ name }) => name)).toEqual(attached)
  expect(textOf(chat)).toBe(text)
})

test('addresses that are pasted one after the other stay apart', async () => {
  const chat = await renderChat()
  // Nothing is typed between the two pastes. The space in the result comes from the composer;
  // without it the addresses would run together into one.
  for (const number of [1, 2]) paste({ 'text/plain': `https://github.com/ada/shop/issues/${number}` })
  expect(textOf(chat)).toBe('https://github.com/ada/shop/issues/1 https://github.com/ada/shop/issues/2')
})

test('code and quotes show as such, and their signs come back where the caret is', async () => {
  const chat = await renderChat()
  chat.sending!.draft.setText('```\nnpm test\n```\n> quoted\n\nEnd')
  const field = textbox().element()
  await userEvent.keyboard('{Control>}{End}{/Control}')
  // The signs are gone from the page only; the draft keeps them throughout.
  expect(field.textContent).not.toContain('```')
  await expect.element(page.getByText('quoted', { exact: true })).toBeVisible()
  await userEvent.keyboard('{Control>}{Home}{/Control}')
  expect(field.textContent).toContain('```')
  // Two presses from the top end at the start of the quote's line, so `X` lands in front of its
  // `>`.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}X')
  expect(textOf(chat)).toBe('```\nnpm test\n```\nX> quoted\n\nEnd')
})

test('three backticks make a block, and the caret leaves it downwards', async () => {
  const chat = await renderChat()
  // The backticks come in the middle of a line, so the block moves to a line of its own and gets
  // its closing fence. Below it there is no line yet, and ArrowDown makes one for `please`.
  await userEvent.keyboard('Run ```npm test{ArrowDown}please')
  expect(textOf(chat)).toBe('Run\n```\nnpm test\n```\nplease')
})

test('files that are dropped anywhere on the composer are attached', async () => {
  const chat = await renderChat()
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['a'], 'a.txt', { type: 'text/plain' }))
  // The events go to the frame around the text field, not to the field itself.
  const frame = document.querySelector('[data-slot="prompt-composer"]')!
  const drag = (type: string) =>
    frame.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  drag('dragenter')
  await expect.element(page.getByText('Drop files')).toBeVisible()
  drag('drop')
  await expect.element(page.getByText('a.txt')).toBeVisible()
  await expect.element(page.getByText('Drop files')).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Remove a.txt' }).click()
  expect(chat.sending!.draft.read().attachments).toEqual([])
})

test('while the agent works, a prompt can wait for its turn or take its place', async () => {
  const chat = await renderChat({ turnActive: true })
  // Alt+Enter lets `Later` wait for the end of the turn, and Control+Shift+Enter interrupts with
  // `Now`. They are typed in one go, so the first must empty the draft at once, or its text would
  // be sent again with the second.
  await userEvent.keyboard('Later{Alt>}{Enter}{/Alt}Now{Control>}{Shift>}{Enter}{/Shift}{/Control}')
  expect(chat.sendPrompt.mock.calls[0]![0]).toMatchObject({ prompt: 'Later', delivery: 'after-turn' })
  expect(chat.interruptAndSend.mock.calls[0]![0]).toMatchObject({ prompt: 'Now' })
  expect(textOf(chat)).toBe('')
})

test('an action goes with what was written for it', async () => {
  // Holds just the fields that matter here: one pull request link and no issue link.
  const task = { id: 'task', issueLinks: [], prLinks: [{}] } as unknown as TaskSummary
  const chat = await renderChat({ taskId: 'task', app: { listTasks: async () => [task] } })
  await userEvent.keyboard('Only the login')
  await page.getByRole('button', { name: 'More ways' }).click()
  await expect.element(page.getByRole('menuitem', { name: 'Address Feedback' })).toBeVisible()
  await page.getByRole('menuitem', { name: 'Plan' }).click()
  // The action's own words come first, then an empty line and the draft. The flag `s` lets the dot
  // match line breaks, as those words may have several lines.
  expect(sentTexts(chat)[0]).toMatch(/^Please work out a plan.+\n\nOnly the login$/s)
  expect(textOf(chat)).toBe('')
})
