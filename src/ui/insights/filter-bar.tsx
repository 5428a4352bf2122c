/*
 * Draws the controls above the insights: the period, a menu with the possible filters, and a chip
 * for each chosen one. It keeps no state of its own. What it shows comes from `choice`, and each
 * change goes back through its setters. Menu items and chips share one toggle and name a filter by
 * the same token, so a filter ticked in the menu can be removed at its chip.
 */
import { ListFilter } from 'lucide-react'
import { ChipLabel, ChipRemoveButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { filterDimensions, filterToken, parseFilterToken, toggleToken } from './data/filter-tokens.ts'
import { periods, type InsightsPeriod } from './data/period.ts'
import type { InsightsPeriodChoice } from './data/use-insights-period.ts'
import { useFilterOptions } from './filter-options.ts'
import styles from './insights.module.css'

export function InsightsFilterBar({ choice }: { choice: InsightsPeriodChoice }) {
  const t = useTranslation()
  const { period, filterTokens, query, setPeriod, setFilterTokens } = choice
  // Gets the whole query, but the options depend on its range alone. Ticking one filter therefore
  // doesn't take the others out of the menu.
  const options = useFilterOptions(query)
  // Hands on a whole new list. The same call adds and removes, so the remove button of a chip
  // works because its token is in the list.
  const toggle = (token: string) => setFilterTokens(toggleToken(filterTokens, token))
  // A dimension without options gets no submenu, and without any the menu button goes as well. The
  // chips don't depend on this, so a chosen filter can still be removed while there are no
  // options.
  const shown = filterDimensions.filter((dimension) => options[dimension].length > 0)
  // The periods appear in the order of the keys in `periods`. Menu items cancel the default of
  // their select event, so that several filters can be ticked in one go.
  return (
    <div className={styles.filterBar}>
      <SegmentedControl
        aria-label={t('dashboard.insights.period.label')}
        value={period}
        options={Object.keys(periods).map((value) => ({
          value: value as InsightsPeriod,
          label: t(`dashboard.insights.period.${value as InsightsPeriod}`),
          short: t(`dashboard.insights.period.short.${value as InsightsPeriod}`),
        }))}
        onChange={setPeriod}
      />
      {shown.length > 0 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="ghost" size="sm">
              <ListFilter aria-hidden className={iconClass()} />
              {t('dashboard.insights.filter.label')}
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start">
            {shown.map((dimension) => (
              <DropdownMenuSub key={dimension}>
                <DropdownMenuSubTrigger>{t(`dashboard.insights.filter.${dimension}`)}</DropdownMenuSubTrigger>
                <DropdownMenuSubContent className={styles.filterOptions}>
                  {options[dimension].map(({ value, label }) => (
                    <DropdownMenuCheckboxItem
                      key={value}
                      checked={filterTokens.includes(filterToken(dimension, value))}
                      onCheckedChange={() => toggle(filterToken(dimension, value))}
                      onSelect={(event) => event.preventDefault()}
                    >
                      {label}
                    </DropdownMenuCheckboxItem>
                  ))}
                </DropdownMenuSubContent>
              </DropdownMenuSub>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {filterTokens.map((token) => {
        // Tokens can come from the address or the store, so one may not parse. It then gets no
        // chip.
        const parsed = parseFilterToken(token)
        if (!parsed) return null
        const { dimension, value } = parsed
        // The chosen value may be absent from the options, as while they load or when the period
        // holds no turns for it. The chip then shows the raw value.
        const name = options[dimension].find((option) => option.value === value)?.label ?? value
        return (
          <SegmentedChip key={token}>
            <ChipLabel>{`${t(`dashboard.insights.filter.${dimension}`)}: ${name}`}</ChipLabel>
            <ChipRemoveButton
              aria-label={t('dashboard.insights.filter.remove', { name })}
              onClick={() => toggle(token)}
            />
          </SegmentedChip>
        )
      })}
    </div>
  )
}
