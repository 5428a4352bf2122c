/**
 * Text that Orvane puts in front of a person's prompt. The agent keeps both as one message, so when its conversation is
 * read back, the tags and the closing line are all that tells them apart.
 */
export const injectedContextTag = {
  /** Wraps several blocks, or a block with an introduction. */
  context: 'orvane-context',
  contextItem: 'orvane-context-item',
  taskResources: 'orvane-task-resources',
  sourceSession: 'orvane-source-session',
  panelLocation: 'orvane-panel-location',
  /** Attributes `session`, and where they apply `task` and `role`: see `sessionOriginFromPromptHead`. */
  sessionMessage: 'orvane-session-message',
  subagentRelay: 'orvane-subagent-relay',
  inbox: 'orvane-inbox',
  needsYou: 'orvane-needs-you',
  automation: 'orvane-automation',
} as const

export const INJECTED_CONTEXT_TAGS: ReadonlySet<string> = new Set(Object.values(injectedContextTag))

export const injectedContextEnd = '(End of the context that Orvane added.)'

const refusal =
  'block does not open and close on a tag in INJECTED_CONTEXT_TAGS, so stripInjectedContext could not peel it back off' +
  " — it would render as the user's own message on session replay (orvane#1541). Register the tag."

export interface InjectedPrompt {
  text: string
  injected: boolean
  /** Why the block was left out. */
  refusal?: string
}

export function injectContextBlock(block: string | null | undefined, text: string): InjectedPrompt {
  if (!block) return { text, injected: false }
  if (!opensOnTag(block) || !closesOnTag(block)) return { text, injected: false, refusal }
  return { text: [block, injectedContextEnd, text].filter((part) => part !== '').join('\n\n'), injected: true }
}

/** The prompt as the person wrote it. Takes off what `injectContextBlock` put in front, and nothing else. */
export function stripInjectedContext(prompt: string): string {
  const text = prompt.trimStart()
  if (!opensOnTag(text)) return prompt
  // Bodies are escaped, so the first end that follows a closing tag is Orvane's, whatever is quoted before or after it.
  for (let end = text.indexOf(injectedContextEnd); end !== -1; end = text.indexOf(injectedContextEnd, end + 1)) {
    if (closesOnTag(text.slice(0, end).trimEnd())) {
      return text.slice(end + injectedContextEnd.length).replace(/^\n{1,2}/, '')
    }
  }
  return prompt
}

/** Whether the text begins with Orvane's context, even where it is cut off before the context ends. */
export function opensOnTag(text: string): boolean {
  return INJECTED_CONTEXT_TAGS.has(/^<([a-z-]+)[\s/>]/.exec(text)?.[1] ?? '')
}

/** A block without a body is one tag that closes itself. */
function closesOnTag(text: string): boolean {
  const lastTag = text.slice(text.lastIndexOf('<'))
  return INJECTED_CONTEXT_TAGS.has(/^<(?:\/([a-z-]+)|([a-z-]+)\s[^>]*\/)>$/.exec(lastTag)?.slice(1).find(Boolean) ?? '')
}
