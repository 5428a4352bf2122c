/*
 * Puts into words what an "always" answer would permit, as a button label and as a list. Both
 * print a rule through `printRule`, so the same rule reads alike in a label and counts as one
 * entry in the list.
 */
import { Check } from 'lucide-react'
import type { PermissionSuggestion } from '#common/agents/permission-suggestions.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './permission-rules.module.css'

/** What an agent may do without asking: use a tool in any way, or only as `ruleContent` describes. */
type PermissionRule = NonNullable<PermissionSuggestion['rules']>[number]

export interface RuledOption {
  /** The rules that the answer "always" adds. */
  rules?: readonly PermissionRule[]
}

/**
 * The tool 'Bash' with the content 'ls' prints as 'Bash(ls)'. Missing or empty content prints the
 * bare tool name, which stands for the entire tool.
 */
const printRule = ({ toolName, ruleContent }: PermissionRule) =>
  ruleContent ? `${toolName}(${ruleContent})` : toolName

/**
 * The first match wins, and the option's own rules come before the suggestion.
 */
export function allowAlwaysLabel(t: Translator, option: RuledOption, suggestion?: PermissionSuggestion): string {
  if (option.rules?.length) return t('permission.alwaysAllowRules', { rules: option.rules.map(printRule).join(', ') })
  if (!suggestion || (suggestion.type === 'addRules' && suggestion.behavior === 'allow'))
    return t('permission.allowAlways')
  if (suggestion.type === 'setMode' && suggestion.mode)
    return t('permission.allowAndSetMode', { mode: suggestion.mode })
  if (suggestion.type === 'addDirectories' && suggestion.directories?.length) {
    return t('permission.allowAndAddFolders', { folders: suggestion.directories.join(', ') })
  }
  // Also reached by a 'setMode' without a mode and by 'addDirectories' with no folders, which have
  // nothing to name.
  return t('permission.allowAndApplySuggestion')
}

interface PermissionRuleListProps {
  options: readonly RuledOption[]
  suggestions?: readonly PermissionSuggestion[]
}

/** Lists what the agent would no longer ask for. */
export function PermissionRuleList({ options, suggestions = [] }: PermissionRuleListProps) {
  const t = useTranslation()
  // Only rules that allow something belong in the list, so suggestions with another behavior or
  // type add nothing.
  const suggested = suggestions.flatMap((each) =>
    each.type === 'addRules' && each.behavior === 'allow' ? (each.rules ?? []) : [],
  )
  // Keyed by the printed text, so a rule found in both an option and a suggestion gives one line,
  // at the place where it first came up. The text is then also a unique React key.
  const rules = new Map(
    [...options.flatMap((option) => option.rules ?? []), ...suggested].map((rule) => [printRule(rule), rule]),
  )
  if (rules.size === 0) return null
  return (
    <ul aria-label={t('permission.rulesLabel')} className={styles.rules}>
      {[...rules].map(([text, { toolName, ruleContent }]) => (
        <li key={text}>
          <Check aria-hidden className={iconClass('sm')} />
          <span className={styles.tool}>{toolName}</span>
          {ruleContent ? <span>{ruleContent}</span> : <em className={styles.tool}>({t('permission.entireTool')})</em>}
        </li>
      ))}
    </ul>
  )
}
