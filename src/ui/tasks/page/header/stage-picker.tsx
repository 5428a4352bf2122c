import { ChevronDown } from 'lucide-react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { StageGlyph } from '#ui/tasks/stages/stage-glyph.tsx'
import { StageItems } from '#ui/tasks/stages/stage-items.tsx'
import { stageStateOf } from '#ui/work/tasks/stage-request.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskStages } from '#ui/work/tasks/task-stages.ts'
import { dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'

/** How far the task is, as the work shows it or somebody has said. */
export function StagePicker({ task }: { task: TaskSummary }) {
  const t = useTranslation()
  const { data: stages, isPending } = useTaskStages()
  const record = stages?.find(({ taskId }) => taskId === task.id)
  const shown = task.hold?.kind ?? stageStateOf(task, record).effective
  // A task without a record is at its beginning, but before they are read that would be a guess.
  if (isPending && !task.hold) return null
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={`${t('taskDetail.header.stage')}: ${t(`approvals.stage.${shown}`)}`}
        >
          <StageGlyph stage={shown} />
          <span data-stage-label="">{t(`approvals.stage.${shown}`)}</span>
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <StageItems task={task} parts={dropdownMenuParts} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
