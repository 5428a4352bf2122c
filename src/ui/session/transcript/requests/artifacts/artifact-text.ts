/*
 * Turns the input and result of an artifact call into translated text for its row, its approval
 * card and its rejection. The functions keep no state and share the rules for naming a page: a
 * typed page falls back to a default title, others to their file's name or their address. The card
 * and the rejection branch in the same order, so that what a person is asked matches what the row
 * says after a refusal.
 */
import type { PublishAction } from '#common/agents/artifact-input.ts'
import { baseName } from '#common/text/base-name.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ArtifactCall } from '#ui/session/transcript/stream/entries.ts'

/** The texts for calls that publish, delete or read pages. `knownTitle` is the page's title, if it is known. */

const unknownCall: ArtifactCall = { toolName: 'Artifact', input: { action: 'unknown' }, result: null }

/** The page's name, as far as the input tells it. */
const displayName = ({ title, filePath, url }: PublishAction) => title ?? (filePath ? baseName(filePath) : url)

const defaultTitle = 'chat.artifact.approval.createTyped.defaultTitle'

/**
 * Actions without an entry get the general wording in `artifactRowText`.
 */
const verbs: Partial<Record<PublishAction['action'], PlainMessageKey>> = {
  read: 'chat.artifact.action.read',
  list: 'chat.artifact.action.list',
  open: 'chat.artifact.action.open',
  pin: 'chat.artifact.action.pin',
  unpin: 'chat.artifact.action.unpin',
  quickstart: 'chat.artifact.action.quickstart',
}

export function artifactRowText(
  t: Translator,
  { artifact: { toolName, input, result } = unknownCall }: { artifact?: ArtifactCall },
  knownTitle?: string,
): { verb: string; detail?: string } {
  // Leaves the `detail` key out altogether when the text is undefined or empty.
  const withDetail = (verb: string, detail: string | undefined) => ({ verb, ...(detail && { detail }) })
  // The tool's name is tested before the result, so a comments call keeps its own wording even if
  // its result says `deleted`.
  if (toolName === 'ArtifactComments') return withDetail(t('chat.artifact.comments'), knownTitle ?? input.url)
  if (result?.kind === 'deleted') return { verb: t('chat.artifact.deleted', { title: knownTitle ?? result.url }) }
  const verb = t(verbs[input.action] ?? 'chat.artifact.action.unknown')
  // A list is not about one page, so its row names none, even if the input has an address.
  return input.action === 'list' ? { verb } : withDetail(verb, knownTitle ?? displayName(input))
}

/** Null for calls that need no approval. */
export function artifactRejectionText(t: Translator, input: PublishAction, knownTitle?: string): string | null {
  const { action, url, typeUrl, assetId, assetCount } = input
  const title = knownTitle ?? url ?? ''
  if (action === 'delete') return t(`chat.artifact.rejected.${assetId ? 'deleteAsset' : 'delete'}`, { title })
  if (action !== 'publish') return null
  // Compared with undefined, so that a count of 0 still reads as an upload.
  if (assetCount !== undefined) return t('chat.artifact.rejected.uploadAssets', { count: String(assetCount), title })
  // A typed page goes by its own title and ignores `knownTitle`. For the rest, the address comes
  // before the file: `/a/prices.html` alone gives "prices.html", but with a `url` the text shows
  // the `url`.
  const published = typeUrl ? (input.title ?? t(defaultTitle)) : (knownTitle ?? url ?? displayName(input) ?? '')
  return t('chat.artifact.rejected.publish', { title: published })
}

export interface ArtifactApprovalCard {
  header: string
  main?: string
  body?: string
  tone: 'danger' | 'warning'
}

/** Null for calls that need no approval. */
export function artifactApprovalCard(
  t: Translator,
  input: PublishAction,
  knownTitle?: string,
): ArtifactApprovalCard | null {
  const { action, url, typeUrl, assetId, assetCount, description: body } = input
  const title = knownTitle ?? url ?? ''
  if (action === 'delete') {
    const what = assetId ? 'deleteAsset' : 'delete'
    // The header names the page; `main` names the single file if there is one, otherwise the page
    // again.
    return {
      header: t(`chat.artifact.approval.${what}.header`, { title }),
      main: assetId ?? title,
      body: t(`chat.artifact.approval.${what}.body`),
      tone: 'danger',
    }
  }
  if (action !== 'publish') return null
  if (assetCount !== undefined) {
    const header = t('chat.artifact.approval.uploadAssets.header', { count: String(assetCount), title })
    return { header, main: displayName(input) ?? '', tone: 'warning' }
  }
  if (typeUrl) {
    const header = t('chat.artifact.approval.createTyped.header', { title: input.title ?? t(defaultTitle) })
    return { header, ...(body && { body }), tone: 'warning' }
  }
  // A known title or an address means that the page exists already, so the card asks about a new
  // version. With neither, it asks about a new page and shows the title or file name from the
  // input.
  const isUpdate = title !== ''
  return {
    header: t(`chat.artifact.approval.${isUpdate ? 'update' : 'publishNew'}.header`),
    main: isUpdate ? title : (displayName(input) ?? ''),
    ...(body && { body }),
    tone: 'warning',
  }
}

/** The name of the published page. */
export function publishedName(t: Translator, { typeUrl, title, filePath, url }: PublishAction): string {
  if (typeUrl) return title ?? t(defaultTitle)
  return (filePath ? baseName(filePath) : url) ?? ''
}
