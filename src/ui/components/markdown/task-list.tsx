import {
  Children,
  createContext,
  isValidElement,
  use,
  useId,
  useMemo,
  type ComponentProps,
  type ReactNode,
} from 'react'
import { Checkbox } from '../inputs/checkbox.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './markdown.module.css'

interface TaskToggle {
  /** The lines whose tick is being changed in the source. */
  pending: ReadonlySet<number>
  onToggle: (line: number, ticked: boolean) => void
}

/** Whoever owns the source provides it, and the boxes of its task lists can be ticked. */
export const TaskToggleContext = createContext<TaskToggle | null>(null)

interface TaskItem {
  /** The line of the source where the item begins. */
  line: number | undefined
  labelId: string
}

const TaskItemContext = createContext<TaskItem | null>(null)

export interface SourceLines {
  'data-source-start'?: number
  'data-source-end'?: number
}

type ListItemProps = ComponentProps<'li'> & SourceLines

export const MarkdownListItem = (props: ListItemProps) =>
  props.className?.includes('task-list-item') ? <TaskListItem {...props} /> : <li {...props} />

/** The text names the checkbox, without the lists below it. */
export function TaskListItem({ children, className, ...props }: ListItemProps) {
  const labelId = useId()
  const line = props['data-source-start']
  const item = useMemo(() => ({ line, labelId }), [line, labelId])
  const { boxes, text, lists } = partItem(children)
  return (
    <li {...props} className={mergeClassNames(className, styles.task)}>
      <TaskItemContext value={item}>
        {boxes}
        <span id={labelId} className={styles.taskText}>
          {text}
        </span>
        {lists}
      </TaskItemContext>
    </li>
  )
}

/** In an item with several paragraphs, the box stands in the first of them. */
function partItem(children: ReactNode) {
  const parts = { boxes: [] as ReactNode[], text: [] as ReactNode[], lists: [] as ReactNode[] }
  for (const child of Children.toArray(children)) {
    const props = isValidElement<{ type?: string; node?: unknown; children?: ReactNode }>(child) ? child.props : {}
    const name = isValidElement(child) ? child.type : undefined
    if (name === 'ul' || name === 'ol') parts.lists.push(child)
    else if (name === TaskCheckbox || props.type === 'checkbox') parts.boxes.push(child)
    else parts.text.push(child)
  }
  return parts
}

export function TaskCheckbox({ type, checked = false, disabled }: ComponentProps<'input'>) {
  const item = use(TaskItemContext)
  const toggle = use(TaskToggleContext)
  if (type !== 'checkbox' || !item) return <input type={type} checked={checked} disabled={disabled} readOnly />

  const { line, labelId } = item
  const isPending = line !== undefined && toggle?.pending.has(line) === true
  return (
    <Checkbox
      aria-labelledby={labelId}
      checked={isPending ? !checked : checked}
      disabled={line === undefined || !toggle || isPending}
      onCheckedChange={(ticked) => line !== undefined && toggle?.onToggle(line, ticked === true)}
      className={styles.taskBox}
    />
  )
}
