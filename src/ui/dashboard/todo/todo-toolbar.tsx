import { ArrowDownWideNarrow, Rows3 } from 'lucide-react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { SimpleDropdownPicker } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { itemGroupings, type ItemGroupBy } from '../items/item-sections.ts'
import { itemSortModes, type ItemSortMode } from '../page/dashboard-search.ts'
import { RefreshTodoButton } from './refresh-gate.tsx'
import { TodoScopeMenu, type TodoScopeMenuProps } from './scope-menu.tsx'
import styles from './todo.module.css'

export interface TodoView {
  q: string
  groupBy: ItemGroupBy
  sort: ItemSortMode
}

interface TodoToolbarProps {
  view: TodoView
  onViewChange: (changes: Partial<TodoView>) => void
  scopeMenu: TodoScopeMenuProps
  isRefreshing: boolean
  onRefresh: () => void
}

/** Which items are listed, and in which order. */
export function TodoToolbar({ view, onViewChange, scopeMenu, isRefreshing, onRefresh }: TodoToolbarProps) {
  const t = useTranslation()
  return (
    <div className={styles.toolbar}>
      <Input
        type="search"
        size="xs"
        value={view.q}
        placeholder={t('dashboard.todo.search')}
        aria-label={t('dashboard.todo.search')}
        className={styles.search}
        onChange={({ target }) => onViewChange({ q: target.value })}
      />
      <TodoScopeMenu {...scopeMenu} />
      <Choice
        icon={Rows3}
        label={t('dashboard.toolbar.groupBy')}
        value={view.groupBy}
        options={itemGroupings.map((value) => ({ value, name: t(`dashboard.groupBy.${value}`) }))}
        onChange={(groupBy) => onViewChange({ groupBy })}
      />
      <Choice
        icon={ArrowDownWideNarrow}
        label={t('dashboard.toolbar.sort')}
        value={view.sort}
        options={itemSortModes.map((value) => ({ value, name: t(`dashboard.todo.sort.${value}`) }))}
        onChange={(sort) => onViewChange({ sort })}
      />
      <RefreshTodoButton isRefreshing={isRefreshing} onRefresh={onRefresh} />
    </div>
  )
}

interface ChoiceProps<Value extends string> {
  icon: IconComponent
  label: string
  value: Value
  options: { value: Value; name: string }[]
  onChange: (value: Value) => void
}

function Choice<Value extends string>({ icon: Icon, label, value, options, onChange }: ChoiceProps<Value>) {
  const name = options.find((option) => option.value === value)?.name ?? ''
  return (
    <SimpleDropdownPicker label={label} items={options} value={value} onValueChange={onChange}>
      <Button variant="ghost" size="xs" aria-label={`${label}: ${name}`}>
        <Icon aria-hidden className={iconClass()} />
        {name}
      </Button>
    </SimpleDropdownPicker>
  )
}
