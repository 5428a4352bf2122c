/*
 * Tries the form controls in a real browser by keyboard and mouse, most of them inside an open
 * dialog that also listens for keys such as Escape. `renderInDialog` holds the value as a form
 * would and records each change, so a test plays a sequence of keys and then compares the whole
 * list of changes. That list shows commits that came twice or shouldn't have come, as well as
 * missing ones. The keys of one test build on each other, so their order matters.
 */
import { useState, type ReactNode } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { SimpleDropdownPicker } from '../menus/simple-dropdown-picker.tsx'
import { Dialog, DialogContent, DialogTitle } from '../primitives/dialog/dialog.tsx'
import { Field } from './field.tsx'
import { InlineEditableText } from './inline-editable-text.tsx'
import { RadioList, RadioListOption } from './radio-groups.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from './select.tsx'
import { Input } from './text-inputs.tsx'
import { textareaFieldAdapter } from '../uncalled/text-insertion.ts'
import { TimeField } from './time-field/time-field.tsx'

beforeEach(() => page.viewport(900, 600))

/** Draws a control in a dialog, where it has to share its keys, and keeps its value. */
async function renderInDialog(first: string, draw: (value: string, set: (value: string) => void) => ReactNode) {
  // The caller gets this very array, which goes on filling while the test presses keys.
  const values: string[] = []
  function Form() {
    const [value, setValue] = useState(first)
    return (
      <Dialog defaultOpen>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Form</DialogTitle>
          {draw(value, (next) => {
            values.push(next)
            setValue(next)
          })}
        </DialogContent>
      </Dialog>
    )
  }
  // The tests type right after this without a click, so they rely on the opened dialog to have
  // moved the focus to the control.
  await render(<Form />)
  return values
}

/**
 * Three items share the letter a, with the disabled one in the middle, so that typing has
 * something to skip and something to come back to.
 */
const fruits = (
  <SelectContent>
    <SelectItem value="apple">apple</SelectItem>
    <SelectItem value="apricot" disabled>
      apricot
    </SelectItem>
    <SelectItem value="avocado" trailing="ripe">
      avocado
    </SelectItem>
    <SelectItem value="banana">banana</SelectItem>
  </SelectContent>
)

test('a select goes round the items of a letter, past disabled ones, and Escape closes its list alone', async () => {
  const values = await renderInDialog('apple', (value, set) => (
    <Select value={value} onValueChange={set}>
      <SelectTrigger aria-label="Fruit">
        <SelectValue />
      </SelectTrigger>
      {fruits}
    </Select>
  ))
  // The first a goes from apple past the disabled apricot to avocado, the second past banana and
  // round to apple. The list stays closed meanwhile.
  await userEvent.keyboard('aa')
  expect(values).toEqual(['avocado', 'apple'])
  await userEvent.click(page.getByRole('combobox'))
  await expect.element(page.getByRole('option', { name: 'avocado' })).toHaveAccessibleDescription('ripe')
  // The dialog must survive this: the next step looks for the combobox in it again.
  await userEvent.keyboard('{Escape}')
  await userEvent.click(page.getByRole('combobox'))
  await userEvent.click(page.getByRole('option', { name: 'banana' }))
  await expect.element(page.getByRole('combobox')).toHaveTextContent('banana')
  await expect.element(page.getByRole('combobox')).toHaveFocus()
})

test('a field names and describes its control, and sends the focus to an error', async () => {
  const Form = ({ error }: { error?: string }) => (
    <>
      <Field
        label="Fruit"
        htmlFor="fruit"
        optional
        help="For lunch"
        message={error ? { tone: 'error', text: error, focus: true } : null}
      >
        <Select>
          <SelectTrigger id="fruit" />
        </Select>
      </Field>
      <Field label="Name" help="Of nothing">
        <Input />
      </Field>
    </>
  )
  const { rerender } = await render(<Form />)
  // The word in brackets belongs to the name because `Field` puts it inside the `<label>`.
  const select = page.getByRole('combobox', { name: 'Fruit (optional)' })
  await expect.element(select).toHaveAccessibleDescription('For lunch')
  await rerender(<Form error="Choose one" />)
  // Help comes before the message, in the order in which `useFieldAttachment` joins the ids,
  // although the message stands higher on the page.
  await expect.element(select).toHaveAccessibleDescription('For lunch Choose one')
  await expect.element(select).toBeInvalid()
  await expect.element(select).toHaveFocus()
  // The second field has no `htmlFor`, so its help isn't tied to the input.
  await expect.element(page.getByRole('textbox')).not.toHaveAccessibleDescription()
})

test('arrow keys choose in a radio list', async () => {
  const values = await renderInDialog('a', (value, set) => (
    <RadioList aria-label="Letter" name="letter" value={value} onValueChange={set}>
      {['a', 'b', 'c'].map((letter) => (
        <RadioListOption key={letter} value={letter} title={letter} disabled={letter === 'b'} />
      ))}
    </RadioList>
  ))
  // From a the first press skips the disabled b to c, and the second wraps round to a.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(values).toEqual(['c', 'a'])
})

test('a time is typed or picked, and Enter sends the form only when there is nothing to commit', async () => {
  const sent = vi.fn<() => void>()
  const values = await renderInDialog('', (value, set) => (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        sent()
      }}
    >
      <TimeField aria-label="Until" value={value} onValueChange={set} />
    </form>
  ))
  const field = page.getByRole('combobox')
  const list = page.getByRole('listbox', { name: 'Times' })
  // Typing 940p and pressing Enter commits 21:40 and closes the list. That Enter must not send the
  // form as well.
  await userEvent.keyboard('{ArrowUp}940p{Enter}')
  expect([list.query(), sent.mock.calls.length]).toEqual([null, 0])
  // Now nothing is left to commit, so the first Enter sends the form: the single call that the end
  // of the test counts. The arrows then open the list and move in it.
  await userEvent.keyboard('{Enter}{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}')
  // The dot matches whichever kind of space the time format puts before PM.
  await expect.element(list.getByText(/10:00.PM/)).toBeInViewport()
  // Enter takes 22:00. The list opened after it is closed by Escape, which adds no value.
  await userEvent.keyboard('{Enter}{ArrowDown}{Escape}')
  await expect.element(list).not.toBeInTheDocument()

  await userEvent.click(field)
  await userEvent.click(list.getByText(/^9:00.PM/))
  await expect.element(field).toHaveFocus()
  // This can't be read as a time, so leaving the field brings back 9:00 PM and records nothing.
  await userEvent.fill(field, 'soon')
  await userEvent.tab()
  expect((field.element() as HTMLInputElement).value).toMatch(/^9:00.PM$/)
  // Blank text, unlike a wrong one, is a commit: it clears the value to an empty string.
  await userEvent.fill(field, ' ')
  await userEvent.tab()
  expect([values, sent.mock.calls.length]).toEqual([['21:40', '22:00', '21:00', ''], 1])
})

test('text is edited in place: Enter and leaving commit once, Escape and emptiness revert', async () => {
  const values = await renderInDialog('Fix', (value, set) => (
    <InlineEditableText label="name" value={value} onCommit={set} />
  ))
  // The first Enter presses the focused edit button. The old text is selected, so typing replaces
  // it, and One is committed trimmed. Each end puts the focus back on the button, which lets the
  // next Enter open the field again: Escape drops Two, a lone space commits nothing, and Three is
  // left for the Cancel button.
  await userEvent.keyboard('{Enter} One {Enter}{Enter}Two{Escape}{Enter} {Enter}{Enter}Three')
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }))
  await userEvent.dblClick(page.getByText('One'))
  await userEvent.keyboard('Four{Tab}')
  await expect.element(page.getByText('Four')).toBeVisible()
  expect(values).toEqual(['One', 'Four'])
})

test('a name that is being written when its page goes away is committed', async () => {
  const commit = vi.fn<(text: string) => void>()
  const screen = await render(<InlineEditableText label="name" value="Fix" onCommit={commit} />)
  await userEvent.dblClick(screen.getByText('Fix'))
  await userEvent.keyboard('Mend')
  // A reload would take it away without a word.
  expect(isPageNeeded()).toBe(true)
  // Unmounts the editor without a blur, so the commit can come only from `useWhenGone`.
  await screen.rerender(<p>Another page</p>)
  // Polled because the commit may come after the rerender has resolved. The exact list also rules
  // out a second one.
  await expect.poll(() => commit.mock.calls).toEqual([['Mend']])
  expect(isPageNeeded()).toBe(false)
})

test('a name that could not be saved stays in its field, to be saved again or let go', async () => {
  // Only the first call rejects. Later ones return undefined, on which the editor closes at once.
  const commit = vi.fn<(text: string) => Promise<void>>().mockRejectedValueOnce(new Error('The disk is full'))
  await render(<InlineEditableText label="name" value="Fix" onCommit={commit} />)
  await userEvent.dblClick(page.getByText('Fix'))
  await userEvent.keyboard('Mend{Enter}')
  const field = page.getByRole('textbox')
  await expect.element(field).toHaveAttribute('aria-invalid', 'true')
  await expect.element(field).toHaveValue('Mend')
  // The text is compared with Fix, the value before editing, and not with the failed attempt, so
  // an unchanged Mend is sent again.
  await userEvent.keyboard('{Enter}')
  await expect.element(field).not.toBeInTheDocument()
  expect(commit.mock.calls).toEqual([['Mend'], ['Mend']])
  await expect.element(page.getByRole('button', { name: 'Edit name' })).toHaveFocus()
})

test('a picker says why an item is disabled, in place of its description', async () => {
  const items = [
    { value: 'chat', name: 'Chat' },
    { value: 'cloud', name: 'Cloud', description: 'Elsewhere', disabledReason: 'Not signed in' },
    { value: 'terminal', name: 'Terminal', description: 'Its own program' },
  ]
  const values = await renderInDialog('chat', (value, set) => (
    <SimpleDropdownPicker label="Mode" items={items} value={value} onValueChange={set}>
      <button>Choose</button>
    </SimpleDropdownPicker>
  ))
  await userEvent.keyboard('{Enter}')
  // Anchored at both ends, so that the description Elsewhere can't stand beside the reason.
  await expect.element(page.getByRole('menuitemradio', { name: 'Cloud' })).toHaveTextContent(/^CloudNot signed in$/)
  await expect.element(page.getByRole('menuitemradio', { name: 'Chat' })).toHaveFocus()
  // From Chat the arrow passes the disabled Cloud and lands on Terminal.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('menuitemradio', { name: 'Terminal' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(values).toEqual(['terminal'])
})

test('text from elsewhere reaches the view as if typed, and can be undone', async () => {
  const values = await renderInDialog('', (value, set) => (
    <textarea value={value} onChange={(event) => set(event.target.value)} />
  ))
  const textarea = page.getByRole('textbox').element() as HTMLTextAreaElement
  const field = textareaFieldAdapter(textarea)
  // Position 4 is just after the space in "one three", so inserting "two " there gives "one two
  // three".
  field.setValue('one three', 4)
  expect(field.replaceSelection('two ')).toBe(true)
  // The browser's own undo has to know the insertion. Going back to "one three" reaches `onChange`
  // as a third value.
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  // A field that can't be edited refuses the text: the call returns false and no fourth value
  // appears.
  textarea.readOnly = true
  expect([field.replaceSelection('no'), values]).toEqual([false, ['one three', 'one two three', 'one three']])
})
