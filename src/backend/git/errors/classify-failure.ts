/*
 * Turns what a failed git command printed into a short reason on which callers can branch. The
 * caller names the kind of operation and hands over the failure; `failureText` draws the text out
 * of it, and the patterns of that kind are tried against it in the order in which they are
 * written. The key of the pattern that matches is the reason, and the types of kinds and reasons
 * are derived from the same table, so the table is the one place to extend. A failure that no
 * pattern knows gives undefined.
 */
import { gitErrorPatterns } from '../process/error-patterns.ts'
import { failureText } from './failure-output.ts'

// Git runs in English (see the runner's environment). Per kind, the first pattern that matches gives the reason.

const conflicts =
  /^CONFLICT \(|Automatic merge failed|Resolve all conflicts manually|^error: could not (?:apply|revert) /m
/**
 * Git often follows such a refusal with "Please commit your changes or stash them", which
 * `uncommittedChanges` matches too. Tables that hold both therefore list this one first, or the
 * more exact reason would be lost.
 */
const wouldOverwrite =
  /would be (?:overwritten|removed) by|untracked working tree files would be|not uptodate\. Cannot merge/
/**
 * The `m` flag lets `$` stand for the end of any line, so "a.txt: needs merge" is found in the
 * middle of a longer output.
 */
const unmergedFiles =
  /you have unmerged files|: needs merge$|You must edit all merge conflicts|unresolved conflict|resolve your current index first/m
/**
 * Its whole text is also the first alternative of `uncommittedChanges`. `pull` tells the two apart
 * only because it tests this one first; the tables without it report unstaged changes as
 * `uncommittedChanges`.
 */
const unstagedChanges = /You have unstaged changes/
const uncommittedChanges =
  /You have unstaged changes|Your index contains uncommitted changes|commit your changes or stash them/i
const refLocked = /cannot lock ref|unable to update local ref|Unable to create '[^']*\.lock'/i
/**
 * Not anchored, unlike `nothingInCommit`, so "nothing to commit" counts wherever it stands in a
 * line.
 */
const emptyCommit = /previous cherry-pick is now empty|nothing to commit|No changes - did you forget/
/**
 * Either operation blocks the other, so `cherry-pick` and `revert` share the pattern and both
 * alternatives count for both.
 */
const sequencerBusy = /(?:cherry-pick|revert) is already in progress/
const nothingInCommit = /^(?:nothing to commit|nothing added to commit|no changes added to commit|No changes$)/m
/**
 * Last in each table that uses it, so a more exact cause wins. The bare "Aborting" that git prints
 * after it refuses to overwrite files does not match, as "commit" has to follow.
 */
const aborted = /^Aborting commit|Not committing merge|^error: nothing to do/im
const nothingInProgress = /no (?:rebase|merge|cherry-pick or revert) in progress|There is no merge to abort/i
/**
 * Overlaps with `permissionDenied`: "unable to access '…': The requested URL returned error: 403"
 * matches both. `push` tests for permission first and reports that; `fetch` and `pull` have no
 * such reason and report a failed connection.
 */
const remoteConnectionFailed =
  /Could not read from remote repository|unable to access '|Could not resolve host|Connection (?:refused|timed out)|unable to connect to|repository '[^']*' not found/i
const permissionDenied =
  /Permission to \S+ denied|returned error: 403|not allowed to (?:push|upload)|insufficient permission for adding an object/i

/**
 * Shared by updating and deleting a ref. Git wraps several of these causes in "cannot lock ref
 * '…': …", so the patterns look at the cause behind it: "is at 1a2b but expected 3c4d" gives
 * `conflict`, "unable to resolve reference" gives `notFound`.
 */
const referenceReasons = {
  conflict: /but expected|reference already exists|exists; cannot create/,
  notFound: /unable to resolve reference|reference is missing/,
  invalidObject: /nonexistent object|not a valid (?:old )?SHA1|non-commit object/,
  invalidRef: /bad name|not a valid ref|invalid ref format/,
}

/**
 * The order of the keys is the order of precedence, so narrow patterns must stay above broad ones.
 * A push that prints "[rejected] main -> main (non-fast-forward)" and "failed to push some refs"
 * is `tipBehind`, because `rejected`, which matches too, comes later. Likewise "[rejected] v1 ->
 * v1 (already exists)" is `tagConflict` before `alreadyExists`, and "gpg: signing failed: No
 * secret key" is `noKey` although "gpg failed to sign the data" follows it. `other` under
 * 'paused-operation-continue' matches any text that isn't blank and must stay last.
 */
const reasonPatterns = {
  checkout: {
    wouldOverwriteChanges: wouldOverwrite,
    invalidRef: /invalid reference|is not a commit and a branch|is not a valid branch name|reference is not a tree/,
    pathspecNotFound: /pathspec '.*' did not match/,
  },
  'cherry-pick': {
    alreadyInProgress: sequencerBusy,
    emptyCommit,
    conflicts,
    wouldOverwriteChanges: wouldOverwrite,
    uncommittedChanges,
    aborted,
  },
  // Anchored to git's own lines: what a hook prints stands in the same error output.
  commit: {
    conflicts: /^error: Committing is not possible because you have unmerged files/m,
    noUserNameConfigured: gitErrorPatterns.noIdentity,
    nothingToCommit: nothingInCommit,
  },
  fetch: {
    noRemoteReference: /couldn't find remote ref/i,
    noFastForward: /\[rejected\].*\(non-fast-forward\)/,
    noRemote: /No remote repository specified|No such remote/i,
    remoteConnectionFailed,
    refLocked,
  },
  merge: {
    alreadyInProgress: /You have not concluded your merge|Merging is not possible because you have unmerged files/,
    conflicts,
    wouldOverwriteChanges: wouldOverwrite,
    uncommittedChanges,
    aborted,
  },
  pull: {
    conflict: conflicts,
    gitIdentity: gitErrorPatterns.noIdentity,
    unmergedFiles,
    wouldOverwriteChanges: wouldOverwrite,
    unstagedChanges,
    uncommittedChanges,
    noFastForward: /Not possible to fast-forward/,
    noUpstream: /no tracking information|not currently on a branch|but no such ref was fetched/,
    rebaseMultipleBranches: /Cannot rebase onto multiple branches/,
    tagConflict: /would clobber existing tag/,
    refLocked,
    remoteConnectionFailed,
  },
  rebase: {
    alreadyInProgress: /already a rebase-(?:merge|apply) directory/,
    conflicts,
    wouldOverwriteChanges: wouldOverwrite,
    uncommittedChanges,
    aborted,
  },
  revert: {
    alreadyInProgress: sequencerBusy,
    conflicts,
    wouldOverwriteChanges: wouldOverwrite,
    uncommittedChanges,
    aborted,
  },
  reset: {
    ambiguousArgument: /ambiguous argument|Failed to resolve '.*' as a valid/,
    unmergedChanges: /in the middle of a merge/,
    notUpToDate: /not uptodate/,
    wouldOverwriteChanges: wouldOverwrite,
    permissionDenied: /Permission denied/,
    refLocked: /cannot lock ref/,
    detachedHead: /detached HEAD/,
  },
  'paused-operation-abort': { nothingToAbort: nothingInProgress },
  'paused-operation-continue': {
    nothingToContinue: nothingInProgress,
    conflicts,
    unmergedFiles,
    emptyCommit,
    wouldOverwriteChanges: wouldOverwrite,
    unstagedChanges,
    uncommittedChanges: /uncommitted changes|you have staged changes/i,
    messageEditFailed: /problem with the editor|Terminal is dumb|unable to start editor/i,
    // An absent reason reads as "nothing to continue", which a refusing hook or a failed signature is not.
    other: /\S/,
  },
  branch: {
    alreadyExists: /already exists/,
    notFullyMerged: /not fully merged/,
    invalidName: /not a valid branch name/,
    noRemoteReference: /requested upstream branch '.*' does not exist|remote ref does not exist/,
  },
  push: {
    noUpstream: /has no upstream branch/,
    rejectedRefDoesNotExist: /remote ref does not exist/,
    rejectedWithLease: /\(stale info\)/,
    rejectedWithLeaseIfIncludes: /remote ref updated since checkout/,
    remoteAhead: /\(fetch first\)|remote contains work that you do/,
    tipBehind: /\(non-fast-forward\)|tip of your current branch is behind/,
    // A remote that refuses one branch says why, often that nobody may push to it. The repository itself is open then.
    rejected: /\[(?:remote )?rejected\]|failed to push some refs/,
    permissionDenied,
    remoteConnectionFailed,
  },
  tag: {
    tagConflict: /\[rejected\].*\(already exists\)/,
    alreadyExists: /already exists/,
    invalidName: /not a valid tag name/,
    notFound: /tag '.*' not found/,
    permissionDenied,
    remoteRejected: /\[remote rejected\]/,
  },
  'stash-apply': { uncommittedChanges: /would be overwritten by|already exists, no checkout/ },
  'stash-push': {
    conflictingStagedAndUnstagedLines: /Cannot remove worktree changes/,
    nothingToSave: /No local changes to save|No staged changes/,
  },
  'update-ref': referenceReasons,
  'update-ref-delete': { checkedOut: /checked out at|used by worktree at/, ...referenceReasons },
  'worktree-create': {
    alreadyCheckedOut: /is already (?:checked out|used by worktree) at/,
    // Not "a branch named 'x' already exists".
    alreadyExists: /^fatal: '.*' already exists/m,
  },
  'worktree-delete': {
    defaultWorkingTree: /is a main working tree/,
    locked: /cannot remove a locked working tree/,
    uncommittedChanges: /contains modified or untracked files/,
    directoryNotEmpty: /Directory not empty/,
  },
  show: {
    invalidObject: /bad object|invalid object name|not a valid object name/i,
    invalidRevision: /bad revision|unknown revision/,
    notInRevision: /exists on disk, but not in/,
    notFound: /does not exist/,
  },
  signing: {
    sshNotFound: /(?:cannot (?:run|exec|spawn)|could not run) '?\S*ssh-keygen/,
    gpgNotFound: /(?:cannot (?:run|exec|spawn)|could not run) '?\S*gpg/,
    noKey:
      /^gpg(?:sm)?: .*(?:No secret key|no default secret key|secret key not available)|user\.signingkey (?:or gpg\.ssh\.defaultKeyCommand )?needs to be|Couldn't load public key/im,
    passphraseFailed: /gpg failed to sign the data|incorrect passphrase supplied/,
  },
} satisfies Record<string, Record<string, RegExp>>

export type GitOperationKind = keyof typeof reasonPatterns
/**
 * Works because the table is checked with `satisfies`: an annotation as a Record would widen the
 * keys to string, and a misspelt reason would no longer be a type error.
 */
export type FailureReason<Kind extends GitOperationKind> = keyof (typeof reasonPatterns)[Kind]

export function findFailureReason<Kind extends GitOperationKind>(
  kind: Kind,
  failure: unknown,
): FailureReason<Kind> | undefined {
  // Stderr comes first, then a line break, then stdout. The break lets patterns with `^` and the
  // `m` flag match the first line of stdout, such as "CONFLICT (content): …".
  const text = failureText(failure)
  // `Object.entries` keeps the written order for names like these, and `find` stops at the first
  // match. The pattern objects are shared between calls, so none may carry the `g` or `y` flag:
  // `test` would then start where the last match ended.
  const found = Object.entries<RegExp>(reasonPatterns[kind]).find(([, pattern]) => pattern.test(text))
  // The cast is needed because `Object.entries` gives its keys as plain strings.
  return found?.[0] as FailureReason<Kind> | undefined
}

/** Answers the error that `build` makes of the reason; the caller raises it, or looks at its reason first. */
export function classifyGitOperationFailure<Kind extends GitOperationKind, Built>(
  kind: Kind,
  failure: unknown,
  build: (reason: FailureReason<Kind> | undefined) => Built,
): Built {
  // `build` also runs when nothing matched and must accept undefined. An error class that stores
  // it as its reason falls back to the `other` text through `textFor`.
  return build(findFailureReason(kind, failure))
}
