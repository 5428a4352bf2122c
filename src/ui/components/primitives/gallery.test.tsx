/*
 * Renders the primitives together in a real browser and takes pictures of them, in light and in
 * dark. `Buttons`, `SmallControls` and `Layers` only lay out samples; the tests open the popover,
 * the tooltip and the dialog one after another, since each picture should show one of them. What
 * is asserted is mostly that a layer has appeared before its picture is taken, so a change of
 * looks fails nothing here and has to be seen in the files. The palette has a test of its own,
 * which also checks its focus.
 */
import { DialogTrigger } from '@radix-ui/react-dialog'
import { Bell, Copy, FolderGit2, GitBranch, PanelRight, RefreshCw, Trash2 } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import '#ui/shell/theme/base.css'
import { Badge, InlineTag, LabelList, StatusDot, ToneDot } from './badges/badge.tsx'
import { Button, type ButtonSize, type ButtonVariant } from './button/button.tsx'
import { IconButton, IconToggleButton, PinToggle, RefreshButton, ToolbarIconButton } from './button/icon-button.tsx'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from './collapsible/collapsible.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogWarning,
} from './dialog/dialog.tsx'
import { IconTile } from './dialog/icon-tile.tsx'
import { PaletteDialog } from './dialog/palette-dialog.tsx'
import { Keycaps, ShortcutLabel } from './hotkeys/keycaps.tsx'
import * as glyphs from './icons/glyphs.tsx'
import { SparkleMark } from '../uncalled/sparkle-mark.tsx'
import { AnchoredLayerArrow, AnchoredLayerContent } from './layers/anchored-layer.tsx'
import { Popper, PopperAnchor } from './layers/popper.ts'
import { Popover, PopoverContent, PopoverTrigger } from './popover/popover.tsx'
import { AppSpinner } from '../uncalled/app-spinner.tsx'
import { LoadingStatus, Spinner } from './status/spinner.tsx'
import { PathLabel } from './text/path-label.tsx'
import { BatchBar } from './toolbar/batch-bar.tsx'
import { GhostInsetRow } from './toolbar/ghost-inset-row.tsx'
import { PaneToolbar } from './toolbar/pane-toolbar.tsx'

// Every control in both modes, to look at: .cache/screenshots/controls-….png

const variants: ButtonVariant[] = [
  'primary',
  'secondary',
  'outline',
  'ghost',
  'plain',
  'quiet',
  'destructive',
  'destructive-outline',
  'destructive-ghost',
  'brand-outline',
]
/**
 * Used twice in each row of `Buttons`, for buttons with text and for those with only an icon.
 */
const sizes: ButtonSize[] = ['xs', 'sm', 'md']

const Row = ({ children }: { children: ReactNode }) => (
  <div style={{ display: 'flex', alignItems: 'center', gap: 8 }}>{children}</div>
)

/**
 * One row for each variant: three sizes, then disabled, loading and pressed, then three icon
 * buttons, which makes nine controls. Both lists use the size as key, which is fine because they
 * are separate arrays.
 */
const Buttons = () =>
  variants.map((variant) => (
    <Row key={variant}>
      {sizes.map((size) => (
        <Button key={size} variant={variant} size={size}>
          <GitBranch /> {variant}
        </Button>
      ))}
      <Button variant={variant} size="sm" disabled>
        Disabled
      </Button>
      <Button variant={variant} size="sm" loading>
        Loading
      </Button>
      <Button variant={variant} size="sm" aria-pressed>
        Pressed
      </Button>
      {sizes.map((size) => (
        <IconButton key={size} variant={variant} size={size} label="Copy">
          <Copy />
        </IconButton>
      ))}
    </Row>
  ))

/**
 * With 74 characters it is far too long for the 260 pixel box it is drawn in; `/etc/hosts` beside
 * it is the short case.
 */
const path = '/home/robin/projects/orvane/src/ui/components/primitives/button/button.tsx'

/**
 * The glyphs come from all exports of their module, so a new one appears here by itself, and each
 * export there must be a component. The labels deliberately vary: `bug` comes again with a leading
 * space, and one is empty. `SparkleMark` gets its width from the style element in the test.
 */
function SmallControls() {
  // Makes the first pin toggle work when clicked; the second is fixed as unpinned.
  const [isPinned, setPinned] = useState(true)
  return (
    <>
      <Row>
        {Object.entries(glyphs).map(([name, Glyph]) => (
          <Glyph key={name} {...(name.startsWith('CheckCircle') ? { width: 16 } : { className: '' })} />
        ))}
        <glyphs.RingDotIcon size="md" />
        <glyphs.BranchIcon size="md" />
        <SparkleMark className="sparkle" />
        <Spinner />
        <AppSpinner size="small" />
        <AppSpinner />
        <AppSpinner size="large" />
      </Row>
      <Row>
        {(['neutral', 'outline', 'brand', 'info', 'success', 'warning', 'danger'] as const).map((variant) => (
          <Badge key={variant} variant={variant}>
            {variant}
          </Badge>
        ))}
        <Badge variant="outline" size="compact">
          work
        </Badge>
        <InlineTag>new</InlineTag>
        <ToneDot tone="brand">Current</ToneDot>
        <ToneDot tone="brand" />
        <ToneDot tone="danger" size="sm" />
        {(['sm', 'md', 'lg'] as const).map((size) => (
          <StatusDot key={size} size={size} pulse={size === 'lg'} aria-hidden />
        ))}
        <LabelList labels={['bug', ' bug', 'help wanted', '']} />
      </Row>
      <Row>
        {(['neutral', 'brand', 'info', 'warning', 'danger'] as const).map((tone) => (
          <IconTile key={tone} icon={FolderGit2} tone={tone} />
        ))}
        <Keycaps parts={['⌘', '⇧', 'K'].map((symbol) => ({ symbol, label: symbol }))} />
        <Keycaps size="sm" parts={['Ctrl', 'Shift', 'K'].map((symbol) => ({ symbol, label: symbol }))} />
        <Keycaps size="xs" parts={['Ctrl', '↑'].map((symbol) => ({ symbol, label: symbol }))} />
        <div style={{ width: 200 }}>
          <ShortcutLabel shortcut="new-task">New task</ShortcutLabel>
        </div>
        <IconToggleButton label="Panel" pressed>
          <PanelRight />
        </IconToggleButton>
        <IconToggleButton label="Panel" pressed={false}>
          <PanelRight />
        </IconToggleButton>
        <IconToggleButton label="Panel" inline>
          <PanelRight />
        </IconToggleButton>
        <ToolbarIconButton label="New task" icon={glyphs.PlusIcon} shortcut="new-task" />
        <RefreshButton label="Refresh" fetching />
        <RefreshButton label="Refresh" disabled />
        <PinToggle isPinned={isPinned} onToggle={() => setPinned(!isPinned)} setLabel="Pin" unsetLabel="Unpin" />
        <PinToggle isPinned={false} onToggle={() => {}} setLabel="Pin" unsetLabel="Unpin" />
      </Row>
      <Row>
        <div style={{ width: 260 }}>
          <PathLabel path={path} emphasizeBasename />
          <PathLabel path="/etc/hosts" emphasizeBasename />
        </div>
        <div style={{ width: 360, border: '1px solid oklch(var(--edge))' }}>
          <PaneToolbar>
            <ToolbarIconButton label="Branch" icon={GitBranch} />
            <ToolbarIconButton label="Refresh" icon={RefreshCw} />
          </PaneToolbar>
          <BatchBar count={2} label="2 tasks selected" onClear={() => {}} strip>
            <Button variant="ghost" size="sm">
              Archive
            </Button>
          </BatchBar>
          <GhostInsetRow bleed="both" gutter={3} style={{ padding: 12, justifyContent: 'space-between' }}>
            <ToolbarIconButton label="Branch" icon={GitBranch} />
            <span>
              <IconToggleButton label="Panel" pressed>
                <PanelRight />
              </IconToggleButton>
              <IconToggleButton label="Panel" pressed>
                <PanelRight />
              </IconToggleButton>
            </span>
            <ToolbarIconButton label="Delete" icon={Trash2} />
          </GhostInsetRow>
          <p style={{ padding: '0 12px' }}>The glyphs above stand on the edges of this text.</p>
        </div>
        <BatchBar count={2} label="2 tasks selected" onClear={() => {}}>
          <Button variant="ghost">Archive</Button>
        </BatchBar>
        <LoadingStatus label="Loading tasks" />
      </Row>
      <Collapsible defaultOpen>
        <CollapsibleTrigger asChild>
          <Button variant="ghost" size="sm">
            Details
          </Button>
        </CollapsibleTrigger>
        <CollapsibleContent>
          <p>What is inside a section.</p>
        </CollapsibleContent>
      </Collapsible>
    </>
  )
}

/**
 * Popover and dialog keep their own open state, so the test opens them through their triggers. The
 * buttons in the dialog's footer have no handlers: only the close button or Escape closes it. The
 * bell's label begins like the popover's button, which the queries in the test have to allow for.
 */
const Layers = () => (
  <Row>
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="outline">Notifications</Button>
      </PopoverTrigger>
      <PopoverContent style={{ width: 260 }}>
        <p>Three sessions wait for you.</p>
        <Button variant="quiet" size="sm" style={{ marginTop: 12 }}>
          Show them
        </Button>
      </PopoverContent>
    </Popover>
    <div style={{ width: 260 }} />
    <Popper>
      <PopperAnchor style={{ width: 120 }}>An anchor</PopperAnchor>
      <AnchoredLayerContent align="center" style={{ padding: 12 }}>
        Points at its anchor
        <AnchoredLayerArrow />
      </AnchoredLayerContent>
    </Popper>
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="destructive-outline">Delete worktree</Button>
      </DialogTrigger>
      <DialogContent>
        <DialogHeader icon={Trash2} tone="danger">
          <DialogTitle>Delete the worktree “fix-login”?</DialogTitle>
          <DialogDescription>The branch stays. Its folder and what isn’t committed in it go.</DialogDescription>
        </DialogHeader>
        <DialogWarning>Two files have changes that are nowhere else.</DialogWarning>
        <DialogFooter>
          <Button variant="ghost">Cancel</Button>
          <Button variant="destructive">Delete</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
    <IconButton label="Notifications of all sessions">
      <Bell />
    </IconButton>
  </Row>
)

/**
 * The path is resolved from this file's folder: four steps up lead out of `src`, so the count must
 * change if the file moves. `light-dialog` becomes `controls-light-dialog.png`, and a later run
 * writes over it.
 */
const screenshot = (name: string) => page.screenshot({ path: `../../../../.cache/screenshots/controls-${name}.png` })

// A fixed size keeps pictures from different runs comparable, and leaves room for the rows.
beforeEach(() => page.viewport(1100, 980))

// Each mode gives three pictures: the popover, the tooltip and the dialog, in this order. The
// steps build on each other, as each starts from the page that the last one left.
test.each(['light', 'dark'])('every control draws in %s', async (mode) => {
  // The theme hangs on the root element, so layers portaled out of `main` get it too. Nothing
  // takes the class away, so the palette is drawn in dark when the whole file runs.
  document.documentElement.className = mode
  await render(
    <main style={{ display: 'grid', gap: 12, padding: 24 }}>
      <style>{'.sparkle { width: 20px }'}</style>
      <Buttons />
      <SmallControls />
      <Layers />
    </main>,
  )
  // Names match by substring unless `exact` is set, and the bell's label contains this word as
  // well; two matches would make the click fail.
  await userEvent.click(page.getByRole('button', { name: 'Notifications', exact: true }))
  // Retries until the popover is there, so the picture can't come too early.
  await expect.element(page.getByText('Three sessions')).toBeVisible()
  await screenshot(mode)
  // Closes the popover, which would otherwise be in the next picture too.
  await userEvent.keyboard('{Escape}')

  // Part of the label is enough here, because only the bell's goes on after “Notifications”.
  await userEvent.hover(page.getByRole('button', { name: 'Notifications of all' }))
  // The tooltip comes some time after the pointer, so this waits for it.
  await expect.element(page.getByRole('tooltip')).toBeVisible()
  await screenshot(`${mode}-tooltip`)

  await userEvent.click(page.getByRole('button', { name: 'Delete worktree' }))
  // Moves the focus by keyboard inside the open dialog, so that browsers apply `:focus-visible`
  // styles and the picture can show them.
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // An element counts as visible while it is still moving or fading in, so the check above isn't
  // enough for a steady picture.
  await pageAtRest()
  await screenshot(`${mode}-dialog`)
})

test('a palette stands near the top', async () => {
  // `open` is set without a handler, so nothing can close the palette during the test.
  await render(
    <PaletteDialog open title="Go to a task" description="Type to find one">
      <input placeholder="Find a task" style={{ padding: 12, border: 0, background: 'none' }} />
      <p style={{ padding: 12 }}>Nothing yet</p>
    </PaletteDialog>,
  )
  // Finds the dialog by its hidden title, which shows that the title still names it for screen
  // readers.
  await expect.element(page.getByRole('dialog', { name: 'Go to a task' })).toBeVisible()
  // Covers `focusSearchField`: the plain input has the focus without a click.
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await pageAtRest()
  await screenshot('palette')
})
