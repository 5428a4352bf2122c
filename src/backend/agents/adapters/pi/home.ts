import { join, resolve } from 'node:path'
import { textOf } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'
import { folderForms, homeOf, readRecordFile } from '../shared/stored-files.ts'

export const piId = 'pi'

const expandHome = (path: string, env: Environment) => path.replace(/^~(?=$|[/\\])/, () => homeOf(env))

/** The folder that holds Pi's settings, logins and conversations. */
export const piAgentDir = (env: Environment) =>
  env.PI_CODING_AGENT_DIR ? resolve(expandHome(env.PI_CODING_AGENT_DIR, env)) : join(homeOf(env), '.pi', 'agent')

/** The folder that the person chose for all conversations, in place of one for each working folder. */
async function chosenSessionDir(env: Environment, cwd?: string): Promise<string | undefined> {
  let chosen = textOf(env.PI_CODING_AGENT_SESSION_DIR)
  for (const folder of cwd ? [join(cwd, '.pi'), piAgentDir(env)] : [piAgentDir(env)]) {
    chosen ??= textOf((await readRecordFile(join(folder, 'settings.json')))?.sessionDir)
  }
  return chosen && resolve(cwd ?? homeOf(env), expandHome(chosen, env))
}

export const sessionsRoot = async (env: Environment) =>
  (await chosenSessionDir(env)) ?? join(piAgentDir(env), 'sessions')

export const isSessionFolderName = (name: string) => name.startsWith('--') && name.endsWith('--')

/**
 * The folders in which the conversations of a working folder may lie. In a shared folder, only a file's header tells
 * which working folder it belongs to.
 */
export async function candidateFolders(cwd: string, env: Environment): Promise<{ path: string; isShared: boolean }[]> {
  const chosen = await chosenSessionDir(env, cwd)
  const own = folderForms(cwd).map((form) => {
    const name = `--${form.replace(/^[/\\]/, '').replace(/[/\\:]/g, '-')}--`
    return { path: join(piAgentDir(env), 'sessions', name), isShared: false }
  })
  return chosen ? [{ path: chosen, isShared: true }, ...own] : own
}
