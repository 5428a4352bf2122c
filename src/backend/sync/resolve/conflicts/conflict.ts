import type { SyncOperation } from '#common/git/branch-sync.ts'
import type { ConflictFilePort } from '#backend/repos/facade/sync-ports.ts'

/** The worktree in which a rebase or merge has stopped. */
export type ConflictGitPort = ConflictFilePort

export type Side = 'ours' | 'theirs'

export const otherSide = (side: Side): Side => (side === 'ours' ? 'theirs' : 'ours')

/** What the two sides are called to people and models. In a rebase, git's "theirs" is the branch's own commit. */
export const sideLabels = (operation: SyncOperation): Record<Side, string> =>
  operation === 'rebase'
    ? { ours: 'target branch', theirs: 'replayed commit' }
    : { ours: 'updated branch', theirs: 'merged branch' }

export interface SideRevisions {
  ours: string
  theirs: string
  /** The merge base of the two sides. */
  base?: string
}

/** Instructions for the files that match a pattern. */
export interface FileGuidance {
  pattern: string
  text: string
}

/** What is known of the changes that collided. Texts tell the model what they were for. */
export interface ConflictContext {
  operation: SyncOperation
  refs: SideRevisions | undefined
  /** For the checks of the merged files, where they differ from `refs`. */
  detectionRefs?: SideRevisions
  commitMessage: string | undefined
  prDescription: string | undefined
  userGuidance: string | undefined
  fileGuidance: readonly FileGuidance[]
  /** The incoming side's files; git tells when they are not given. */
  touchedFiles?: readonly string[]
  /** Files that use what the conflicting ones define. */
  fileNeighbors: readonly string[]
}

/** One block of a file that git could not merge. */
export interface ConflictMarker {
  /** The lines of the opening and the closing marker, from 0. */
  startLine: number
  endLine: number
  ours: string
  theirs: string
  /** Null when git wrote none. */
  base: string | null
  /** The lines around the block. */
  contextBefore: string
  contextAfter: string
  /** The person has decided this one. */
  userResolution?: string
}

export interface FileConflict {
  filePath: string
  type: 'text' | 'delete-modify'
  markers: ConflictMarker[]
  /** With the marker lines. */
  rawContent: string
  /** The side that deleted the file, in a delete-modify conflict. */
  deletedBy?: Side
}

/** The decision for one block. */
export interface ChunkResolution {
  markerIndex: number
  strategy: Side | 'merged'
  /** Takes the place of a merged block. */
  content?: string
  /** 0 to 1. */
  confidence?: number
  reason?: string
}

export interface ResolutionSignals {
  conflictType: FileConflict['type']
  /** The lines of the largest side of any block. */
  maxSideLines: number
  oursDiffLines: number
  theirsDiffLines: number
  combinedDiffLines: number
  markersCount: number
  markersWithMissingBase: number
  emptySideMarkersCount: number
  stepCount: number
  retryCount: number
}

export interface RunMetrics {
  stepCount: number
  retryCount: number
}

/**
 * `ai`: a fix has changed the text. `mixed`: blocks were decided differently. `mechanical`: git settled the path. `skipped`
 * files stay in conflict.
 */
export type ResolutionStrategy =
  | 'deleted'
  | 'take-ours'
  | 'take-theirs'
  | 'mechanical'
  | 'skipped'
  | 'ai'
  | 'ours'
  | 'theirs'
  | 'merged'
  | 'mixed'

/** The decision for one file. */
export interface FileResolution {
  filePath: string
  /** The whole text; empty where nothing is written. */
  content: string
  strategy: ResolutionStrategy
  /** 0 to 1. */
  confidence: number
  /** For the reviewer. */
  description: string
  chunks: ChunkResolution[]
  metrics?: RunMetrics
  rawSignals?: ResolutionSignals
  /** No decision could be had, so one side was taken. */
  fallback?: true
  /** Go together with this resolution. */
  retiredPaths?: string[]
  findings?: Finding[]
  edits?: AnchoredEdit[]
}

/** What a check found in a merged file. */
export interface Finding {
  category: string
  severity: 'error' | 'warning'
  /** A `project` finding involves another file. */
  tier: 'file' | 'project'
  /** Lines count from 1. */
  location: { file: string; line: number; symbol?: string }
  /** Where a name was known before the merge. */
  provenance?: { side: Side; line: number }
  definitionFile?: string
  message: string
}

interface EditPlace {
  /** From 1. Of an insertion, the line before it. */
  startLine: number
  /** What stands there, to the letter. */
  anchor: string
}

export type AnchoredEdit =
  | (EditPlace & { kind: 'insert'; content: string })
  | (EditPlace & { kind: 'replace'; endLine: number; content: string })
  | (EditPlace & { kind: 'delete'; endLine: number })

export interface ResolverConfig {
  /** Problems of the merged files go back to the model. */
  fix?: boolean
  /** Taken whole where the model fails. */
  fallbackStrategy?: 'take-ours' | 'take-theirs'
  /** Fall back also when that throws changes away. */
  allowLossyFallback?: boolean
  temperature?: number
  modelCallTimeoutMs?: number
  refineMaxSteps?: number
  crossFileMaxIterations?: number
  maxDetectionScopeFiles?: number
}

export interface ResolutionFailure {
  filePath: string
  error: Error
  reason: 'model-error' | 'validation-exhausted' | 'unknown' | 'code-loss-risk'
  /** The reason of the failure that a refused fallback was for. */
  causeReason?: ResolutionFailure['reason']
}

export type ResolverProgressEvent =
  | { type: 'model:retry'; attempt: number; reason: string }
  | { type: 'validation:not-run'; scope: 'file' | 'set'; reason: string; filePath?: string }
  | { type: 'validation:failed'; scope: 'set'; reason: string }
  | { type: 'fix:budget-exhausted'; spent: number; limit: number }
  | { type: 'fix:failed'; reason: string; filePath?: string }
  | { type: 'fix:set-validation-round'; round: number; findingCount: number; routedFiles: string[] }
  | { type: 'refine:discarded'; filePath: string; reason: string; before?: number; after?: number }
  | { type: 'resolution:failed'; filePath: string; error: Error }
  | { type: 'resolution:fallback'; filePath: string; error: Error; cause?: string }

export type ReportProgress = (event: ResolverProgressEvent) => void

export class ConflictResolutionError extends Error {
  override name = 'ConflictResolutionError'
  readonly code: 'PARSE_FAILED' | 'CODE_LOSS_RISK'

  constructor(code: ConflictResolutionError['code'], message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

/** The model's answers kept failing their checks. */
export class ResolutionValidationError extends Error {
  override name = 'ResolutionValidationError'
  readonly code = 'VALIDATION_EXHAUSTED'
}
