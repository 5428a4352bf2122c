import { listActions, parseActionsSetting } from '#contract/prompts/actions.ts'
import { promptPresets, type PromptPreset } from '#contract/prompts/presets.ts'
import type { Translator } from '#contract/messages/translator.ts'

const presetOf = (id: string) => promptPresets.find((preset) => preset.id === id)

/** All actions. Those that Orvane brings have names in the person's language, until somebody gives them others. */
export function listNamedActions(stored: unknown, t: Translator): PromptPreset[] {
  const setting = parseActionsSetting(stored)
  return listActions(setting).map((action) => {
    const preset = setting.overrides[action.id]?.title === undefined ? presetOf(action.id) : undefined
    return preset ? { ...action, title: t(`actions.builtIn.${preset.id}`) } : action
  })
}

/** A name that was only translated is stored as it was: in another language it is another one. */
export function storedActionTitle(id: string, title: string, t: Translator): string {
  const preset = presetOf(id)
  return preset && title === t(`actions.builtIn.${preset.id}`) ? preset.title : title
}
