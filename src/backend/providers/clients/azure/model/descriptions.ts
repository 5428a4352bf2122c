import { recordOf, textOf } from '#common/json/read.ts'
import type { AzureWorkItemFields } from './wire.ts'

/** A rich-text field of an organization. Which one describes a work item depends on its type: a bug has repro steps. */
export interface AzureHtmlField {
  referenceName: string
  name: string
}

/** Rich-text fields that hold the discussion and the outcome of a work item, and don't describe it. */
const discussionFields = new Set(['System.History', 'Microsoft.VSTS.Common.Resolution'])

/** Fields that are declared as HTML, but that tools fill with XML or with facts about a machine. */
const machineFields = new Set([
  'Microsoft.VSTS.TCM.Steps',
  'Microsoft.VSTS.TCM.Parameters',
  'Microsoft.VSTS.TCM.LocalDataSource',
  'Microsoft.VSTS.TCM.SystemInfo',
])

const preferredFields = [
  'System.Description',
  'Microsoft.VSTS.TCM.ReproSteps',
  'Microsoft.VSTS.CMMI.Symptom',
  'Microsoft.VSTS.Common.AcceptanceCriteria',
]

/** The fields that can describe a work item, the likeliest first: the product's own, then those a company added. */
export function selectAzureHtmlFields(catalogue: unknown): AzureHtmlField[] {
  const entries: unknown = Array.isArray(catalogue) ? catalogue : recordOf(catalogue)?.value
  if (!Array.isArray(entries)) return []
  const fields = new Map<string, AzureHtmlField>()
  for (const entry of entries.map(recordOf)) {
    const referenceName = textOf(entry?.referenceName)
    if (!referenceName || textOf(entry?.type)?.toLowerCase() !== 'html') continue
    if (discussionFields.has(referenceName) || machineFields.has(referenceName) || fields.has(referenceName)) continue
    const name = textOf(entry?.name)
    fields.set(referenceName, { referenceName, name: name?.trim() ? name : referenceName })
  }
  return [...fields.values()].sort((a, b) => rankOf(a) - rankOf(b) || (a.referenceName < b.referenceName ? -1 : 1))
}

function rankOf({ referenceName }: AzureHtmlField): number {
  const rank = preferredFields.indexOf(referenceName)
  if (rank >= 0) return rank
  return preferredFields.length + (/^(System|Microsoft\.VSTS)\./.test(referenceName) ? 0 : 1)
}

export function chooseAzureDescription(
  fields: AzureWorkItemFields,
  htmlFields: readonly AzureHtmlField[],
): { value: string; field: AzureHtmlField } | undefined {
  for (const field of htmlFields) {
    const value = fields[field.referenceName]
    if (hasMeaningfulHtml(value)) return { value, field }
  }
  return undefined
}

const blankEntities = /&(?:nbsp|ensp|emsp|thinsp|zwnj|zwj|#0*(?:160|820[345]|65279)|#x0*(?:a0|200[bcd]|feff));/gi

/**
 * Whether a rich-text field has content. The web editor leaves `<div><br></div>` where a person has deleted everything.
 */
export function hasMeaningfulHtml(value: unknown): value is string {
  if (typeof value !== 'string') return false
  const visible = value.replace(/<!--[^]*?(?:-->|$)/g, '').replace(/<(style|script)\b[^]*?(?:<\/\1\s*>|$)/gi, '')
  if (/<(?:img|video|audio|iframe|svg|object|embed)\b/i.test(visible)) return true
  const text = visible
    .replace(/<[^<>]*>/g, '')
    .replace(blankEntities, '')
    .replace(/\u200B|\u200C|\u200D|\uFEFF/g, '')
  return text.trim() !== ''
}
