/*
 * Shows the graph's options in one of two forms, a dropdown menu or a phone's sheet, and also
 * provides the slider for the depth. Both forms draw the sections from `buildGraphOptionSections`
 * and add the choice of orientation themselves, so a new check belongs in that builder and then
 * appears in both. Choices go straight to the callbacks in `options`; the only state kept here is
 * whether the sheet is open.
 */
import { ArrowDownFromLine, ArrowRightFromLine, SlidersHorizontal } from 'lucide-react'
import { Fragment, useState } from 'react'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText } from '#ui/components/menus/picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PhoneSheet } from '#ui/components/sheet/phone-sheet.tsx'
import { graphDepths } from '../model/fold-rule.ts'
import type { GraphOrientation } from '../model/layout.ts'
import styles from './graph.module.css'
import { buildGraphOptionSections, type AgentGraphOptionsRecord, type GraphCheck } from './option-sections.ts'

/**
 * The single list of orientations: it gives the choices, their order and their icons in both
 * forms, and `isOrientation` tests against its keys.
 */
const orientations = { horizontal: ArrowRightFromLine, vertical: ArrowDownFromLine }
/**
 * Narrows the plain string that a radio group reports. `Object.hasOwn` ignores inherited names, so
 * "toString" doesn't pass as an orientation, as it would with `in`.
 */
const isOrientation = (value: string): value is GraphOrientation => Object.hasOwn(orientations, value)

/** The menu of the graph's options; a sheet on phones. */
export function AgentGraphOptionsMenu({ options }: { options: AgentGraphOptionsRecord }) {
  const t = useTranslation()
  const isCompact = useCompactLayout()
  // Used by the sheet alone; the dropdown keeps track of its own opening. The hook stands before
  // the branch because hooks must run in the same order on each render, even when the layout
  // switches.
  const [isOpen, setOpen] = useState(false)
  // The sheet is opened by hand from a plain button, so that button states `aria-haspopup` itself;
  // in the other branch the menu's trigger takes care of opening.
  if (isCompact) {
    return (
      <>
        <IconButton label={t('agentGraph.control.options')} aria-haspopup="dialog" onClick={() => setOpen(true)}>
          <SlidersHorizontal aria-hidden />
        </IconButton>
        <PhoneSheet open={isOpen} onOpenChange={setOpen} title={t('agentGraph.control.options')}>
          <AgentGraphOptionsDrill options={options} />
        </PhoneSheet>
      </>
    )
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" iconOnly aria-label={t('agentGraph.control.options')}>
          <SlidersHorizontal aria-hidden className={iconClass()} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <AgentGraphOptionItems options={options} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * Cancels the select event, whose default action closes the menu. The change itself arrives
 * through a separate callback and still takes place.
 */
const stay = (event: Event) => event.preventDefault()

/**
 * Draws one check as a menu item. A missing `disabled` counts as enabled, and a missing `hint`
 * leaves the description undefined.
 */
const GraphCheckItem = ({ check: { checked, disabled = false, hint, label, onChange } }: { check: GraphCheck }) => (
  <DropdownMenuCheckboxItem checked={checked} disabled={disabled} onCheckedChange={onChange} onSelect={stay}>
    <PickerItemText name={label} description={hint} />
  </DropdownMenuCheckboxItem>
)

/** The options as menu items. The menu stays open when one is chosen, because another choice often follows. */
export function AgentGraphOptionItems({ options }: { options: AgentGraphOptionsRecord }) {
  const t = useTranslation()
  // The orientation comes first, then one group for each section, with a separator before each
  // group. A section without a heading gets no label. Values outside `orientations` are dropped
  // before `onOrientationChange` is called.
  return (
    <>
      <DropdownMenuLabel>{t('agentGraph.option.orientation')}</DropdownMenuLabel>
      <DropdownMenuRadioGroup
        value={options.orientation}
        onValueChange={(value) => isOrientation(value) && options.onOrientationChange(value)}
      >
        {Object.entries(orientations).map(([value, Icon]) => (
          <DropdownMenuRadioItem key={value} value={value} onSelect={stay}>
            <Icon aria-hidden className={iconClass()} />
            {t(`agentGraph.orientation.${value as GraphOrientation}`)}
          </DropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
      {buildGraphOptionSections(t, options).map(({ key, heading, checks }) => (
        <Fragment key={key}>
          <DropdownMenuSeparator />
          <DropdownMenuGroup>
            {heading && <DropdownMenuLabel>{heading}</DropdownMenuLabel>}
            {checks.map((check) => (
              <GraphCheckItem key={check.key} check={check} />
            ))}
          </DropdownMenuGroup>
        </Fragment>
      ))}
    </>
  )
}

/** The options as a page of a phone's sheet. */
export function AgentGraphOptionsDrill({ options }: { options: AgentGraphOptionsRecord }) {
  const t = useTranslation()
  // Differs from the menu in its controls, not in its choices. The segmented control is given
  // typed values, so its result is passed on without the check that the menu needs. A checkbox can
  // report something other than a boolean, and `checked === true` counts anything but a plain true
  // as off. Each label encloses its checkbox, so a tap on the text switches it too.
  return (
    <div className={styles.drill}>
      <SegmentedControl
        aria-label={t('agentGraph.option.orientation')}
        value={options.orientation}
        options={Object.entries(orientations).map(([value, Icon]) => ({
          value: value as GraphOrientation,
          label: t(`agentGraph.orientation.${value as GraphOrientation}`),
          icon: <Icon aria-hidden className={iconClass()} />,
        }))}
        onChange={options.onOrientationChange}
      />
      {buildGraphOptionSections(t, options).map(({ key, heading, checks }) => (
        <section key={key} className={styles.section}>
          {heading && <h3>{heading}</h3>}
          {checks.map((check) => (
            <label key={check.key} className={styles.check} data-disabled={check.disabled || undefined}>
              <Checkbox
                checked={check.checked}
                disabled={check.disabled ?? false}
                onCheckedChange={(checked) => check.onChange(checked === true)}
              />
              <span>
                {check.label}
                {check.hint && <small>{check.hint}</small>}
              </span>
            </label>
          ))}
        </section>
      ))}
    </div>
  )
}

/**
 * A controlled value: the slider moves only when the owner passes the new `depth` back.
 */
interface DepthSliderProps {
  depth: number
  onDepthChange: (depth: number) => void
}

/**
 * Picks the depth of the graph. `depth` has to be a whole number from 1 to 5, because it is part
 * of the message key that says the value in words; the cast there checks nothing at run time.
 */
export function AgentGraphDepthSlider({ depth, onDepthChange }: DepthSliderProps) {
  const t = useTranslation()
  // `graphDepths` is spread into the input, so the slider takes its limits from the fold rule's
  // own definition. `valueAsNumber` spares the parsing of the input's string value.
  return (
    <input
      type="range"
      {...graphDepths}
      value={depth}
      aria-label={t('agentGraph.control.depth')}
      aria-valuetext={t(`agentGraph.depth.${depth as 1 | 2 | 3 | 4 | 5}`)}
      onChange={({ target }) => onDepthChange(target.valueAsNumber)}
    />
  )
}
