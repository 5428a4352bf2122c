import { ChevronDown } from 'lucide-react'
import { taskStages, type TaskStage } from '#common/records/task-stage.ts'
import { effectiveStage } from '#common/tasks/completion/effective-stage.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSetTaskStage, useTaskStages } from '#ui/tasks/data/task-stages.ts'

/** How far the task is, as the work shows it or somebody has said. */
export function StagePicker({ task: { id: taskId, hold } }: { task: TaskSummary }) {
  const t = useTranslation()
  const { data: stages } = useTaskStages()
  const { mutate: setStage } = useSetTaskStage()
  const record = stages?.find((each) => each.taskId === taskId)
  const shown: TaskStage = hold?.kind ?? effectiveStage(record) ?? 'exploration'
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={`${t('taskDetail.header.stage')}: ${t(`approvals.stage.${shown}`)}`}
        >
          {t(`approvals.stage.${shown}`)}
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup
          value={shown}
          onValueChange={(value) => {
            const stage = taskStages.find((each) => each === value)
            if (stage && stage !== shown) setStage({ taskId, stage })
          }}
        >
          {taskStages.map((stage) => (
            <DropdownMenuRadioItem key={stage} value={stage}>
              {t(`approvals.stage.${stage}`)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        {(record?.explicit || hold) && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuItem onSelect={() => setStage({ taskId, stage: null })}>
              {t('taskDetail.header.stageAutomatic')}
            </DropdownMenuItem>
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
