import { ArrowDownWideNarrow, Columns3, FolderKanban, List, Rows3 } from 'lucide-react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import { useTaskGroups } from '#ui/tasks/data/task-groups.ts'
import { taskGroupings, type TaskGroupBy } from '../model/grouping/task-sections.ts'
import { taskSortModes, type TaskSortMode } from '../model/task-order.ts'
import styles from './page.module.css'

export interface TaskListView {
  layout: 'rows' | 'columns'
  /** In the person's own groups of tasks, where there are some. */
  together: boolean
  groupBy: TaskGroupBy
  sort: TaskSortMode
  q: string
}

interface ListToolbarProps {
  view: TaskListView
  onChange: (changes: Partial<TaskListView>) => void
}

/** Which tasks are shown, and in which order. */
export function ListToolbar({ view: { groupBy, layout, sort, together, q }, onChange }: ListToolbarProps) {
  const t = useTranslation()
  const { data: groups = [] } = useTaskGroups()
  useAppCommand('dashboard-layout-list', () => onChange({ layout: 'rows' }))
  useAppCommand('dashboard-layout-board', () => onChange({ layout: 'columns' }))
  useAppCommand('toggle-your-groups', () => onChange({ together: !together }), { enabled: groups.length > 0 })
  return (
    <div className={styles.toolbar}>
      <Input
        type="search"
        size="xs"
        value={q}
        placeholder={t('dashboard.toolbar.search')}
        aria-label={t('dashboard.toolbar.search')}
        className={styles.search}
        onChange={({ target }) => onChange({ q: target.value })}
      />
      <Choice
        icon={Rows3}
        label={t('dashboard.toolbar.groupBy')}
        value={groupBy}
        options={taskGroupings.map((value) => ({ value, name: t(`dashboard.groupBy.${value}`) }))}
        onChange={(value) => onChange({ groupBy: value })}
      />
      <Choice
        icon={ArrowDownWideNarrow}
        label={t('dashboard.toolbar.sort')}
        value={sort}
        options={taskSortModes.map((value) => ({ value, name: t(`dashboard.sort.${value}`) }))}
        onChange={(value) => onChange({ sort: value })}
      />
      {groups.length > 0 && (
        <IconButton
          size="xs"
          label={t('dashboard.toolbar.together')}
          aria-pressed={together}
          onClick={() => onChange({ together: !together })}
        >
          <FolderKanban aria-hidden />
        </IconButton>
      )}
      <SegmentedControl
        iconOnly
        aria-label={t('dashboard.toolbar.layout')}
        value={layout}
        options={[
          { value: 'rows', label: t('dashboard.toolbar.list'), icon: <List aria-hidden /> },
          { value: 'columns', label: t('dashboard.toolbar.board'), icon: <Columns3 aria-hidden /> },
        ]}
        onChange={(value) => onChange({ layout: value })}
      />
    </div>
  )
}

interface ChoiceProps<Value extends string> {
  icon: IconComponent
  label: string
  value: Value
  options: readonly { value: Value; name: string }[]
  onChange: (value: Value) => void
}

function Choice<Value extends string>({ icon: Icon, label, value, options, onChange }: ChoiceProps<Value>) {
  const name = options.find((option) => option.value === value)?.name ?? ''
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="xs" aria-label={`${label}: ${name}`}>
          <Icon className={iconClass()} />
          {name}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup
          aria-label={label}
          value={value}
          onValueChange={(next) => {
            const option = options.find((each) => each.value === next)
            if (option) onChange(option.value)
          }}
        >
          {options.map((option) => (
            <DropdownMenuRadioItem key={option.value} value={option.value}>
              {option.name}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
