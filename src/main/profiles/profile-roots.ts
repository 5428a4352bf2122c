import { dirname, join } from 'node:path'
import { parseJson, textOf } from '#common/json/read.ts'
import { settings } from '#contract/settings/values.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'
import { isInTaskFolder } from './task-folder.ts'

const tasksKey = settings['defaults.tasks-root'].key
const worktreesKey = settings['defaults.worktrees-root'].key

/**
 * Two profiles never put their tasks and worktrees into the same folder. Where the person keeps them elsewhere, on another
 * disk perhaps, the new profile gets a folder there.
 */
export function chooseProfileRoots(
  source: Readonly<Record<string, string>>,
  { folderName, taskFolder }: { folderName: string; taskFolder: string },
): Record<string, string> {
  const [tasks, worktrees] = [tasksKey, worktreesKey].map((key) => {
    const root = textOf(parseJson(source[key] ?? ''))?.trim()
    // What lies in a profile's own folder goes with that profile.
    return root && !isInTaskFolder(dirname(taskFolder), expandHome(root)) ? root : undefined
  })
  return {
    [tasksKey]: JSON.stringify(tasks ? join(tasks, folderName) : join(taskFolder, 'tasks')),
    [worktreesKey]: JSON.stringify(
      worktrees ? nestTemplate(worktrees, folderName) : join(taskFolder, 'worktrees', '<REPOSITORY_NAME>'),
    ),
  }
}

/** Worktrees that lie beside each repository stay there. */
function nestTemplate(template: string, folderName: string): string {
  if (template.startsWith('<')) return template
  const token = template.indexOf('<')
  const cut = token < 0 ? template.length : Math.max(...['/', '\\'].map((each) => template.lastIndexOf(each, token)))
  return join(template.slice(0, cut), folderName, template.slice(cut))
}
