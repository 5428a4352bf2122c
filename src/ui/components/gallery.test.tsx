/*
 * Draws form controls, chips, menus and sheets with fixed sample data in a real browser, saves
 * pictures of them to look at, and checks a few interactions. Two sample components hold the
 * material: one for inputs, one for chips, cards and a dock. The first test runs once per colour
 * mode, renders both side by side, opens three layers in turn, then unmounts and draws the inputs
 * again in a narrow sheet. Its pictures are compared with nothing, so it fails only when an
 * element can't be found, used or shown. The second test makes real assertions on the chips: who
 * receives a click, and what the keyboard reaches.
 */
import { DockviewReact } from 'dockview-react'
import {
  Archive,
  Check,
  Clock,
  ExternalLink,
  GitBranch,
  MessageSquare,
  Pencil,
  SquareTerminal,
  Trash2,
} from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { DropBar } from './chips/drop-bar.tsx'
import {
  ChipButton,
  ChipRemoveButton,
  ChipSecondRow,
  DisabledChip,
  LinkChipAction,
  SegmentedChip,
} from './chips/segmented-chip.tsx'
import { DockRoot, dockTheme } from './dock/dock-root.tsx'
import { Field } from './inputs/field.tsx'
import { InlineEditableText } from './inputs/inline-editable-text.tsx'
import { RadioGroup, RadioList, RadioListOption, RadioOption } from './inputs/radio-groups.tsx'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  type SelectTriggerProps,
} from './inputs/select.tsx'
import { Input } from './inputs/text-inputs.tsx'
import { TimeField } from './inputs/time-field/time-field.tsx'
import { SimpleDropdownPicker } from './menus/simple-dropdown-picker.tsx'
import { Button } from './primitives/button/button.tsx'
import { RowActionButton } from './uncalled/row-action-button.tsx'
import { DialogTitle } from './primitives/dialog/dialog.tsx'
import { PopoverManageFooter } from './primitives/popover/manage-footer.tsx'
import { LineDelta } from './primitives/text/line-delta.tsx'
import { LoginIdentity } from './uncalled/login-identity.tsx'
import { OrDivider } from './uncalled/or-divider.tsx'
import { KeyValueTable } from './primitives/tooltip/key-value-table.tsx'
import { OptionalTooltip } from './primitives/tooltip/optional-tooltip.tsx'
import { SaveIndicator } from './save-status/save-indicator.tsx'
import { BackHeader } from './sheet/back-header.tsx'
import { Sheet, SheetBody, SheetContent, SheetGrabber, SheetHeader } from './sheet/sheet.tsx'
import { OutlineCard } from './uncalled/outline-card.tsx'
import { pageAtRest } from './testing/page-at-rest.ts'

// Forms, chips and layout in both modes, to look at: .cache/screenshots/forms-….png

const nothing = () => {}
/**
 * The zero minimum lets the column become narrower than its content. A plain `1fr` would grow with
 * the longest unbreakable child and push the layout out of its half of the page.
 */
const column: CSSProperties = { display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', alignContent: 'start', gap: 14 }

const Row = ({ children }: { children: ReactNode }) => (
  <div style={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 8 }}>{children}</div>
)

/**
 * `value` is taken out of the trigger's props and only seeds the select, which then keeps its own
 * choice. Everything else goes to the trigger, including the `id` that a `Field` points at with
 * `htmlFor`.
 */
const Branches = ({ value = 'main', ...trigger }: SelectTriggerProps & { value?: string }) => (
  <Select defaultValue={value}>
    <SelectTrigger {...trigger}>
      <SelectValue placeholder="Choose a branch" />
    </SelectTrigger>
    <SelectContent>
      <SelectItem value="main" trailing="default">
        main
      </SelectItem>
      <SelectItem value="release">release/2.4</SelectItem>
      <SelectItem value="old" disabled>
        old-design
      </SelectItem>
    </SelectContent>
  </Select>
)

const modes = [
  { value: 'chat', name: 'Chat', description: 'A transcript in Orvane', Icon: MessageSquare },
  { value: 'terminal', name: 'Terminal', Icon: SquareTerminal, disabledReason: 'This agent has no terminal' },
]

/**
 * The first test finds its openers by the labels "Base branch" and "Until", so renaming either
 * breaks it. The ids are fixed as well, so two copies on one page would clash. Controls with a
 * given value and a callback that does nothing stay at that value, which keeps the pictures the
 * same from run to run.
 */
const Forms = () => (
  <div style={column}>
    <Field
      label="Name"
      htmlFor="name"
      optional
      help="Shown in the tray."
      aside={<SaveIndicator status={{ state: 'saved' }} />}
    >
      <Input id="name" defaultValue="Work" />
    </Field>
    <Field label="Base branch" htmlFor="base" aside={<SaveIndicator status={{ state: 'saving' }} />}>
      <Branches id="base" />
    </Field>
    <Field label="Target" htmlFor="target" message={{ tone: 'error', text: 'A pull request needs a target.' }}>
      <Branches id="target" value="" />
    </Field>
    <Field label="Until" htmlFor="until">
      <TimeField id="until" value="14:30" onValueChange={nothing} />
    </Field>
    <SaveIndicator status={{ state: 'failed', error: 'The disk is full' }} />
    <Row>
      <Branches size="row" />
      <Branches />
      <Branches size="xs" variant="ghost" />
    </Row>
    <RadioGroup aria-label="Kind" layout="row">
      <RadioOption name="kind" title="Bug" description="Something doesn’t work" defaultChecked />
      <RadioOption name="kind" title="Idea" description="Something is missing" />
    </RadioGroup>
    <RadioList aria-label="Start" name="start" value="copy" onValueChange={nothing}>
      <RadioListOption value="empty" title="Start empty" />
      <RadioListOption value="copy" title="Copy this profile" description="Settings and repositories, no secrets" />
      <RadioListOption value="host" title="Copy from a host" disabled />
    </RadioList>
  </div>
)

/**
 * The `done` key is also named as the bar's `hotKey` below, so the two must change together.
 */
const drops = [
  { dropKey: 'later', group: 'hold', icon: Clock, label: 'Later' },
  { dropKey: 'done', group: 'end', icon: Check, label: 'Done' },
  { dropKey: 'archive', group: 'end', icon: Archive, label: 'Archive' },
]

/**
 * `onAction` is shared by the link of each toned chip and by the Rename and Delete buttons; the
 * other callbacks do nothing. The tone is part of each link's label, which gives the three links
 * distinct names such as "Open brand".
 */
const Chips = ({ onAction }: { onAction: () => void }) => (
  <div style={column}>
    <Row>
      <SegmentedChip>
        <SimpleDropdownPicker label="Mode" items={modes} value="chat" onValueChange={nothing}>
          <ChipButton chevron>
            <MessageSquare />
            Chat
          </ChipButton>
        </SimpleDropdownPicker>
        <DisabledChip label="No branch yet">
          <GitBranch />
          main
        </DisabledChip>
        <ChipRemoveButton />
      </SegmentedChip>
      {(['brand', 'warning', 'danger'] as const).map((tone) => (
        <SegmentedChip key={tone} tone={tone} style={{ maxWidth: 130 }}>
          <ChipButton>#412 Fix the login of guests</ChipButton>
          <LinkChipAction action={{ label: `Open ${tone}`, icon: ExternalLink, onActivate: onAction }} />
          {tone === 'danger' && (
            <ChipSecondRow>
              <ChipButton chevron>fix-login</ChipButton>
            </ChipSecondRow>
          )}
        </SegmentedChip>
      ))}
    </Row>
    <DropBar chips={drops} caption="Move to" hotKey="done" />
    <OutlineCard interactive data-action-row style={{ display: 'flex', alignItems: 'center', gap: 8, padding: 12 }}>
      <LoginIdentity email="robin.with.a.long.name@example.com" qualifier="Team" />
      <LineDelta additions={128} deletions={7} />
      <RowActionButton label="Rename" icon={Pencil} onClick={onAction} />
      <RowActionButton label="Delete" icon={Trash2} destructive onClick={onAction} />
    </OutlineCard>
    <OrDivider />
    <Row>
      <InlineEditableText label="task name" value="Fix the login" onCommit={nothing} />
      <OptionalTooltip content="Nothing to push" disabled>
        <Button size="sm" disabled>
          Push
        </Button>
      </OptionalTooltip>
    </Row>
    <OutlineCard>
      <div style={{ ...column, gridTemplateColumns: '1fr 1fr', gap: 24, padding: 12, fontSize: 12 }}>
        <KeyValueTable
          title="Context"
          hint="Of this session"
          layout="table"
          details={[
            { label: 'Used', value: '84,120' },
            { label: 'Left', value: '115,880' },
            { value: 'Compacts at 90 %', meta: true },
          ]}
        />
        <KeyValueTable
          title="New task"
          shortcut="new-task"
          details={[
            { label: 'Branch', value: 'main' },
            { parts: ['2 ahead', '1 behind'], divider: true },
          ]}
        />
      </div>
      <PopoverManageFooter label="Manage accounts" hint="3" onManage={nothing} />
    </OutlineCard>
    <DockRoot style={{ height: 110 }}>
      <DockviewReact
        theme={dockTheme}
        components={{ pane: () => null }}
        onReady={({ api }) => {
          // Without a position the second panel joins the first as a tab of the same group.
          for (const id of ['Session', 'Terminal']) api.addPanel({ id, component: 'pane' })
          // A direction without a reference panel splits the whole dock, so this one gets a group
          // of its own at the right edge.
          api.addPanel({ id: 'Changes', component: 'pane', position: { direction: 'right' } })
        }}
      />
    </DockRoot>
  </div>
)

/**
 * Names must differ between calls, or a later picture replaces an earlier one: `light`,
 * `light-select` and `light-sheet` give three files.
 */
async function screenshot(name: string) {
  await pageAtRest()
  // The path is resolved from this file's folder, so three steps up lead to the project root.
  await page.screenshot({ path: `../../../.cache/screenshots/forms-${name}.png` })
}

test.each(['light', 'dark'])('forms, chips and sheets draw in %s', async (mode) => {
  // Assigning the whole class drops the mode of the run before. Nothing resets it afterwards.
  document.documentElement.className = mode
  await page.viewport(960, 640)
  const { unmount } = await render(
    <main style={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 32, padding: 24 }}>
      <Forms />
      <Chips onAction={nothing} />
    </main>,
  )
  await userEvent.click(page.getByRole('button', { name: 'Edit task name' }))
  // This comes after the click because a click moves the pointer too: in the other order the card
  // would no longer be hovered in the picture.
  await userEvent.hover(page.getByText('Team'))
  await screenshot(mode)
  // Locators are looked up when they are used, so they can be listed before any layer is open.
  for (const [name, opener, layer] of [
    ['select', page.getByLabelText('Base branch'), 'listbox'],
    ['times', page.getByLabelText('Until'), 'listbox'],
    ['picker', page.getByRole('button', { name: 'Chat' }), 'menu'],
  ] as const) {
    await userEvent.click(opener)
    await expect.element(page.getByRole(layer)).toBeVisible()
    await screenshot(`${mode}-${name}`)
    // Two of the layers are listboxes: one left open could be taken for the next, or keep its
    // opener from being clicked.
    await userEvent.keyboard('{Escape}')
  }
  // The sheet renders the same form again, ids included, so the first copy has to go.
  await unmount()

  await page.viewport(390, 640)
  await render(
    <Sheet open>
      <BackHeader
        ariaLabel="Task"
        backLabel="Back"
        onBack={nothing}
        title="Fix the login of guests who come by a shared link"
        right={<Button size="sm">Done</Button>}
      />
      <SheetContent height="60dvh" aria-describedby={undefined}>
        <SheetGrabber label="Close" />
        <SheetHeader>
          <DialogTitle>New pull request</DialogTitle>
        </SheetHeader>
        <SheetBody>
          <Forms />
        </SheetBody>
      </SheetContent>
    </Sheet>,
  )
  await screenshot(`${mode}-sheet`)
})

test('actions keep their click from the row, and what is hidden or disabled is reached by key', async () => {
  const [onAction, onRow] = [vi.fn<() => void>(), vi.fn<() => void>()]
  // The first test leaves the viewport at phone width, so the size is set anew.
  await page.viewport(960, 640)
  await render(
    <div role="presentation" onClick={onRow}>
      <Chips onAction={onAction} />
    </div>,
  )
  await userEvent.click(page.getByRole('button', { name: 'Rename' }))
  await userEvent.click(page.getByRole('button', { name: 'Open brand' }))
  // Rename and "Open brand" make two actions. Zero for the surrounding element shows that neither
  // click bubbled up to it.
  expect([onAction.mock.calls.length, onRow.mock.calls.length]).toEqual([2, 0])

  const remove = page.getByRole('button', { name: 'Delete' })
  // The last click took the pointer out of the card, so this sees the button neither hovered nor
  // focused. Opacity doesn't remove it from the accessibility tree, so it is still found by role.
  await expect.element(remove).toHaveStyle({ opacity: '0' })
  // Focus is set directly, since a click would bring the pointer along and hide whether focus
  // alone reveals the button.
  remove.element().focus()
  await expect.element(remove).toHaveStyle({ opacity: '1' })
  // The first Tab goes to the editable task name, the second to the tooltip's trigger around the
  // disabled Push button, which can't take focus itself. Another focusable element in between
  // would change the count.
  await userEvent.keyboard('{Tab}{Tab}')
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('Nothing to push')
})
