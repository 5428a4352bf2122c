import type { PermissionOption, ToolKind } from '#common/session/acp.ts'
import { toolIdentityOf } from './tool-identity.ts'

/** One button of a permission request. */
export interface PermissionChoice {
  id: string
  label: string
  /** What would be allowed from now on. */
  rulePreview?: string
  decision: 'allow' | 'reject'
  persistence: 'once' | 'always'
  onClick(): void
}

export interface PermissionLabels {
  allow: string
  allowSession: string
  allowSimilar: string
  allowAlways: string
  reject: string
  rejectAlways: string
}

/** What Orvane calls the permission of an agent that forgets it with the session. */
export const similarInSession = 'Allow similar ones in this session'

export type PickPermissionOption = (optionId: string, options?: { cacheForSession: true }) => void

const labelOfKind: Record<PermissionOption['kind'], keyof PermissionLabels> = {
  allow_once: 'allow',
  allow_always: 'allowAlways',
  reject_once: 'reject',
  reject_always: 'rejectAlways',
}

/**
 * The buttons for an agent's options, in its order. With `labels`, Orvane adds one of its own: to allow the same for
 * the rest of the session.
 */
export function permissionOptionChoice(
  options: readonly PermissionOption[],
  pick: PickPermissionOption,
  labels?: PermissionLabels,
  toolCall?: { kind?: ToolKind | null },
): PermissionChoice[] {
  const count = (kind: PermissionOption['kind']) => options.filter((option) => option.kind === kind).length
  const firstAllowOnce = options.find((option) => option.kind === 'allow_once')
  const offersSession =
    labels && allowsSessionCaching(toolCall) && count('allow_always') < 2 && !options.some(endsWithSession)
  const tool = toolIdentityOf(toolCall)

  return options.flatMap((option) => {
    const hasRule = option.kind === 'allow_always' && !endsWithSession(option)
    const name = hasRule ? splitRule(option.name) : { label: option.name }
    const isRenamed = labels && count(option.kind) === 1 && !endsWithSession(option)
    const choice: PermissionChoice = {
      id: option.optionId,
      // What else an agent allows for good, its own words alone may tell.
      ...(isRenamed && hasRule && !plainAlways.test(option.name) && { rulePreview: option.name }),
      ...name,
      ...(isRenamed && { label: labels[labelOfKind[option.kind]] }),
      ...(labels && option.name === similarInSession && { label: labels.allowSimilar }),
      decision: option.kind.startsWith('allow') ? 'allow' : 'reject',
      persistence: option.kind.endsWith('always') ? 'always' : 'once',
      onClick: () => pick(option.optionId),
    }
    if (!offersSession || option !== firstAllowOnce) return [choice]
    const forSession: PermissionChoice = {
      id: `${option.optionId}::session`,
      label: labels.allowSession,
      // The back end then allows every use of an MCP tool, whatever it is given.
      ...(tool.kind === 'match' && { rulePreview: `${tool.identity.server}: ${tool.identity.tool}` }),
      decision: 'allow',
      persistence: 'once',
      onClick: () => pick(option.optionId, { cacheForSession: true }),
    }
    return [choice, forSession]
  })
}

/** Leaving a mode is a decision about one plan; the next plan is another one. */
function allowsSessionCaching(toolCall: { kind?: ToolKind | null } | undefined): boolean {
  return toolCall?.kind !== 'switch_mode'
}

/**
 * Whether an option holds for this session only, although its kind says "always". What it covers, such as all edits,
 * only the agent's own words tell.
 */
export const endsWithSession = ({ kind, name, optionId }: PermissionOption): boolean =>
  kind === 'allow_always' && (/\bthis (session|conversation)\b/i.test(name) || optionId.endsWith('for_session'))

const plainAlways = /^(?:yes,? )?(?:always|allow always|always (?:allow|approve))$/i

/**
 * Agents write the rule behind the words: "Always allow npm test:*", "Yes, and don't ask again for git push * commands", or
 * in backquotes. It mostly covers more than what the agent asks for now.
 */
function splitRule(name: string): { label: string; rulePreview?: string } {
  const [, label, rule] =
    /^(always allow|allow always)[:\s]+(\S.*)$/is.exec(name) ??
    /^(yes,? (?:and )?(?:don['’]t ask again for|(?:always )?allow)) (\S.*)$/is.exec(name) ??
    /^(.+?)\s*`([^`]+)`$/s.exec(name) ??
    []
  return label && rule ? { label, rulePreview: rule.replace(/^`(.*)`$/s, '$1') } : { label: name }
}
