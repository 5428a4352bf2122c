/*
 * The button for a new task, there only if a launcher page exists. A click asks for the task
 * through the shared launcher state.
 */
import { Plus } from 'lucide-react'
import { askForNewTask } from '#ui/foundation/launcher/launcher-state.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { CommandButton, useAriaKeyShortcuts } from './command-button.tsx'
import { TopBarShed, useIsShed } from './shed.tsx'
import styles from './top-bar.module.css'

/**
 * One stage governs both the label and the icon-only shape, so they change together. Without a
 * stage the label always stays.
 */
function NewTaskButton({ onNewTask, labelShedAt }: { onNewTask: () => void; labelShedAt?: number }) {
  const label = useTranslation()('sessions.action.newTask')
  return (
    <CommandButton
      command="new-task"
      label={label}
      aria-keyshortcuts={useAriaKeyShortcuts('new-task')}
      variant="brand-outline"
      iconOnly={useIsShed(labelShedAt)}
      className={styles.newTask}
      onClick={onNewTask}
    >
      <Plus aria-hidden />
      <TopBarShed at={labelShedAt} extra={1.5}>
        {label}
      </TopBarShed>
    </CommandButton>
  )
}

/**
 * Stage 3 begins below 720 pixels of bar width.
 */
const NewTask = () => usePages().has('launcher') && <NewTaskButton labelShedAt={3} onNewTask={askForNewTask} />

export default { side: 'end', order: 80, Component: NewTask } satisfies TopBarSlot
