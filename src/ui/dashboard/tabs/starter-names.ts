import { translateToEnglish, type Translator } from '#contract/messages/translator.ts'

/** The names of the first tabs in other languages than English, whose texts a page loads only when it shows them. */
const starterNames = {
  'dashboard.tabs.starterTodo': ['Pendientes'],
  'dashboard.tabs.starterTasks': ['Tareas'],
  'dashboard.segment.agentGraph': ['Grafo de agentes'],
} as const
const keys = Object.keys(starterNames) as (keyof typeof starterNames)[]

/** The first tabs are stored with the names of one language, and their person may have gone over to another since. */
export function shownTabName(name: string, t: Translator): string {
  const key = keys.find((each) => [translateToEnglish(each), ...starterNames[each]].includes(name))
  return key ? t(key) : name
}
