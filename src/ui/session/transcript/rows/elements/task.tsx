/*
 * Draws a collapsible list of steps, each with an icon and a tone for its status. The open state
 * is left to the Collapsible, which starts open unless the caller says otherwise. The status is a
 * free text that comes from the caller, and it decides both the item's tone and the icon beside
 * it.
 */
import { ChevronRight, Circle, LoaderCircle } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import {
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
} from '#ui/components/primitives/collapsible/collapsible.tsx'
import { CheckIcon } from '#ui/components/primitives/icons/glyphs.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import styles from './task.module.css'

/**
 * <Task>
 *   <TaskTrigger title="Plan" />
 *   <TaskContent><TaskItem status="in_progress">Read the tests</TaskItem></TaskContent>
 * </Task>
 */
export const Task = ({ defaultOpen = true, className, ...props }: ComponentProps<typeof Collapsible>) => (
  <Collapsible
    data-slot="task"
    {...props}
    defaultOpen={defaultOpen}
    className={mergeClassNames(styles.task, className)}
  />
)

/**
 * The trigger's own title is taken out, so that this one can be any node and not just a text.
 */
interface TaskTriggerProps extends Omit<ComponentProps<typeof CollapsibleTrigger>, 'title'> {
  title: ReactNode
}

/**
 * The children follow the title within the trigger, so a click on them toggles the list as well.
 */
export const TaskTrigger = ({ title, className, children, ...props }: TaskTriggerProps) => (
  <CollapsibleTrigger data-slot="task-trigger" {...props} className={mergeClassNames(styles.trigger, className)}>
    <ChevronRight aria-hidden className={iconClass('sm', styles.chevron)} />
    <span className={styles.title}>{title}</span>
    {children}
  </CollapsibleTrigger>
)

/**
 * The props, a class name included, go to the outer element, and the inner body keeps its own
 * class.
 */
export const TaskContent = ({ children, ...props }: ComponentProps<typeof CollapsibleContent>) => (
  <CollapsibleContent {...props}>
    <div className={styles.body}>{children}</div>
  </CollapsibleContent>
)

interface TaskItemProps extends ComponentProps<'div'> {
  /** `completed`, `in_progress`, or any other text for a step that hasn't begun. */
  status?: string
  /** False when nobody is working on the step any more. */
  animate?: boolean
}

/**
 * An item without a status counts as completed. Only a step in progress gets the current tone:
 * finished steps and those not begun are both quiet, and just the icon tells them apart.
 */
export const TaskItem = ({ status = 'completed', animate = true, className, children, ...props }: TaskItemProps) => (
  <div
    data-slot="task-item"
    {...props}
    className={mergeClassNames(styles.item, status === 'in_progress' ? styles.current : styles.quiet, className)}
  >
    <StatusIcon status={status} animate={animate} />
    <div className={styles.words}>{children}</div>
  </div>
)

/**
 * The two known names are compared exactly, and any other text, such as "pending", gets the empty
 * circle. With animate false, a step in progress keeps its loader icon, but the icon stands still.
 */
function StatusIcon({ status, animate }: { status: string; animate: boolean }) {
  if (status === 'completed') return <CheckIcon className={mergeClassNames(styles.icon, styles.done)} />
  if (status !== 'in_progress') return <Circle aria-hidden className={iconClass(undefined, styles.icon)} />
  return (
    <LoaderCircle aria-hidden className={iconClass(undefined, [styles.icon, styles.working, animate && spinning])} />
  )
}
