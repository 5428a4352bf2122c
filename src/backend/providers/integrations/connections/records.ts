/** The stored form of an account's provider tokens. Its schemas check everything that is read back. */
import { hash } from 'node:crypto'
import { z } from 'zod'
import { installationKey } from '#common/providers/addresses/base-urls.ts'
import type { CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import { providerIds } from '#common/providers/provider-ids.ts'
import { registrationReasons } from '#common/providers/provider-summary.ts'

const text = z.string().min(1)
const onlyTrue = z
  .unknown()
  .transform((value) => (value === true ? true : undefined))
  .optional()
const priorCredential = z.object({ tokenId: text, credentialDigest: text })

const uploadFacts = {
  domain: text,
  outcome: z.literal('acknowledged').optional(),
  /** Set when the cloud may hold a credential that must be removed. */
  cleanupRequired: onlyTrue,
  cleanupTokenId: text.optional(),
  /** The credential that the upload was allowed to overwrite. */
  expectedPrior: priorCredential.optional(),
  /** The row that the upload writes. Without a token id it creates one. */
  mutationTarget: z.object({ domain: text, tokenId: text.optional() }).optional(),
  /** The row that a confirmed upload has created. Set once the person deletes it. */
  logicalRemovalTarget: z.object({ domain: text, tokenId: text }).optional(),
}
export type UploadFacts = z.infer<z.ZodObject<typeof uploadFacts>> & { logicalTargetRemoved?: true }

function hasSoundTargets(providerId: string, upload: UploadFacts): boolean {
  const { domain, outcome, cleanupTokenId, mutationTarget: target, logicalRemovalTarget: removal } = upload
  const fitsTarget = (tokenId: string) => target !== undefined && (target.tokenId ?? tokenId) === tokenId
  return (
    installationKey(providerId, domain) !== undefined &&
    (!target || isSameInstallation(providerId, target.domain, domain)) &&
    (!removal || (outcome === 'acknowledged' && fitsTarget(removal.tokenId) && removal.domain === target?.domain)) &&
    (!cleanupTokenId || fitsTarget(cleanupTokenId))
  )
}

export const pendingRegistrationSchema = z
  .object({
    id: text,
    revision: text,
    previousIds: z.array(text).optional(),
    providerId: z.enum(providerIds),
    /**
     * The installation's base address. For a public service it is that of the service, or of the site or organization.
     */
    domain: text,
    pat: text,
    verification: z.enum(['verified', 'rejected', 'unreachable', 'unexpected-response']),
    reason: z.enum(registrationReasons).optional(),
    /** Tells apart two accounts with the same name, as in two Linear workspaces. */
    accountId: z.string().optional(),
    accountName: z.string().optional(),
    scopes: z.array(z.string()).optional(),
    resource: z.object({ id: z.string(), name: z.string(), url: z.string() }).optional(),
    replacesTokenId: text.optional(),
    adoptedTokenId: text.optional(),
    /** The removal of the replaced token. It lies on another installation, so no upload overwrites it. */
    removal: z.object({ targetTokenId: text, done: onlyTrue, restorePrimary: onlyTrue }).optional(),
    remoteConflict: onlyTrue,
    uploadAttempted: onlyTrue,
    expectedExistingTokenId: text.nullable().optional(),
    /**
     * The receipt of an upload. It is stored before the upload is sent, so that after a crash it is known that the
     * upload may have happened.
     */
    uploadedCredential: z.object({ ...uploadFacts, pat: text, attemptId: text.optional() }).optional(),
    unresolvedSourceTokenId: text.optional(),
    /** The credential that may be overwritten; null when none may be. */
    authorizedPrior: priorCredential.nullable().optional(),
    localOnly: onlyTrue,
    fromDevice: onlyTrue,
  })
  .refine(
    ({ providerId, uploadedCredential }) => !uploadedCredential || hasSoundTargets(providerId, uploadedCredential),
  )
export type PendingRegistration = z.infer<typeof pendingRegistrationSchema>

/** The receipt of a registration that was withdrawn or superseded. It keeps no token, only its digest. */
export const cancelledAttemptSchema = z
  .object({
    ...uploadFacts,
    intentId: text,
    providerId: z.enum(providerIds),
    credentialDigest: text,
    knownTokenIds: z.array(text),
    logicalTargetRemoved: onlyTrue,
  })
  .refine((attempt) => hasSoundTargets(attempt.providerId, attempt))
export type CancelledAttempt = z.infer<typeof cancelledAttemptSchema>

export interface Owner {
  /** The id of the account. */
  id: string
  /**
   * Hashes of the account credentials with which it was opened. They find the record while the account service can't be
   * reached.
   */
  fingerprints: string[]
  cloud: CloudConnectionRow[]
  cloudKnown?: boolean
  pending: PendingRegistration[]
  cancelledAttempts?: CancelledAttempt[]
}

/** The owner of all tokens while no account service is set up. */
export const localOwnerId = 'local'

export const localIdPrefix = 'orvane-local-'
export const isLocalId = (id: string): boolean => id.startsWith(localIdPrefix)

export const credentialDigest = (token: string): string => hash('sha256', token)

export function isSameInstallation(providerId: string, a: string, b: string): boolean {
  const key = installationKey(providerId, a)
  return key !== undefined && key === installationKey(providerId, b)
}

export const distinct = <Value>(...values: (Value | undefined)[]): Value[] =>
  [...new Set(values)].filter((value) => value !== undefined)

export type RegistrationIds = Pick<PendingRegistration, 'id' | 'previousIds' | 'replacesTokenId' | 'adoptedTokenId'>

export const idsOf = ({ id, previousIds = [], replacesTokenId, adoptedTokenId }: RegistrationIds): string[] =>
  distinct(id, ...previousIds, replacesTokenId, adoptedTokenId)

/** Whether the receipt is for the registration's present address and token. */
export const hasCurrentReceipt = ({ domain, pat, uploadedCredential: receipt }: PendingRegistration): boolean =>
  receipt?.domain === domain && receipt.pat === pat

export const needsCleanup = (registration: PendingRegistration): boolean =>
  registration.uploadedCredential !== undefined &&
  (registration.uploadedCredential.cleanupRequired === true || !hasCurrentReceipt(registration))

export const intentIdOf = ({ uploadedCredential, revision }: PendingRegistration): string =>
  uploadedCredential?.attemptId ?? revision
