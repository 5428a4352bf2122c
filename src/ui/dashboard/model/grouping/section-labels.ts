/*
 * Turns a section's key into the heading people read, according to the grouping that made the key.
 */
import type { TaskBucket } from '#common/attention/task-rows.ts'
import { taskStages } from '#common/records/task-stage.ts'
import { activityValues } from '#common/task-query/vocabulary.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { noGroupKey } from './sections.ts'
import type { TaskListGrouping } from './task-sections.ts'

/** What people read above a group of tasks. */
export function taskSectionLabel(
  t: Translator,
  groupBy: TaskListGrouping,
  key: string,
  repoNames: ReadonlyMap<string, string>,
): string {
  switch (groupBy) {
    case 'inbox':
      return t(`taskDetail.phone.bucket.${key as TaskBucket}`)
    case 'progress': {
      const stage = taskStages.find((each) => each === key)
      // The progress grouping adds 'archived' to the stages, so a key that is no stage reads as
      // the archive.
      return stage ? t(`approvals.stage.${stage}`) : t('taskDetail.phone.bucket.archived')
    }
    case 'activity': {
      const activity = activityValues.find((each) => each === key)
      return activity ? t(`dashboard.activity.${activity}`) : key
    }
    case 'repository':
      // The key for tasks without a repository isn't an id, so it ends up here too.
      return repoNames.get(key) ?? t('dashboard.group.noRepo')
    case 'groups':
      if (key === noGroupKey) return t('dashboard.group.ungrouped')
      // Other keys are group ids, returned unchanged; their sections carry the name in `label`.
      return key === 'archived' ? t('taskDetail.phone.bucket.archived') : key
  }
}
