import { toError } from '#common/async/cancellation.ts'
import { formatEnglish, localize, type MessageFormatter } from './messages.ts'

export interface GitCommandLine {
  repoPath: string
  /** Without the program's name. */
  args: readonly string[]
}

export interface GitOperationDetails<Reason extends string = string> {
  reason?: Reason | 'other'
  gitCommand?: GitCommandLine
}

/** A failed git write, with the reason for which callers branch. */
export abstract class GitOperationError<Details extends GitOperationDetails = GitOperationDetails> extends Error {
  readonly original?: Error
  #details: Details

  constructor(details: Details, original?: unknown) {
    super()
    this.name = new.target.name
    if (original !== undefined) this.original = toError(original)
    this.#details = details
    this.message = this.describe(formatEnglish)
    Error.captureStackTrace(this, new.target)
  }

  static is<Instance extends GitOperationError>(
    this: { prototype: Instance },
    error: unknown,
    reason?: Instance['details']['reason'],
  ): error is Instance {
    const isInstance = Object.prototype.isPrototypeOf.call(this.prototype, error as object)
    return isInstance && (reason === undefined || (error as Instance).details.reason === reason)
  }

  get details(): Details {
    return this.#details
  }

  set details(details: Details) {
    this.#details = details
    this.message = this.describe(formatEnglish)
  }

  get localizedMessage(): string {
    return this.describe(localize)
  }

  update(changes: Partial<Details>): this {
    this.details = { ...this.#details, ...changes }
    return this
  }

  /** Runs inside the constructor, so it may read nothing but `details` and `original`. */
  protected abstract describe(format: MessageFormatter): string
}

/** The texts of one error class by reason; `other` also stands for a reason that is absent or unknown. */
export type ReasonTexts<Text = string> = { readonly other: Text; readonly [reason: string]: Text | undefined }

export const textFor = <Text>(texts: ReasonTexts<Text>, reason: string | undefined): Text =>
  (reason !== undefined && Object.hasOwn(texts, reason) ? texts[reason] : undefined) ?? texts.other

/** The reasons that a table of texts knows. */
export type ReasonOf<Texts> = Extract<keyof Texts, string>

export type NamedTexts = ReasonTexts<readonly [withName: string, withoutName: string]>

export function describeNamed(
  format: MessageFormatter,
  texts: NamedTexts,
  reason: string | undefined,
  name: string | undefined,
): string {
  const [withName, withoutName] = textFor(texts, reason)
  return name ? format(withName, name) : format(withoutName)
}
