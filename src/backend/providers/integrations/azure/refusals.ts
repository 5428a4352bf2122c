import type { AuthFailureDetails, RefusalCause } from '#common/providers/reads/read-metadata.ts'

interface RefusedSession {
  isCloudOAuth: boolean
  /** The address of the organization that refused, when it is known. */
  organizationUrl: string | undefined
}

/** Explains why Azure DevOps refused a request, where the person can do something about it. */
export function describeAzureRefusal(
  { status, typeKey, detail }: AuthFailureDetails,
  { isCloudOAuth, organizationUrl }: RefusedSession,
): RefusalCause | undefined {
  const code = /(?:TF|VS)\d{6}/.exec(detail ?? '')?.[0]
  if (code === 'VS403463') return { reason: 'conditional-access', code }
  if (typeKey === 'UnauthorizedRequestException') return { reason: 'access-denied', ...(code && { code }) }
  // An organization that forbids third-party apps answers as if it did not know the user.
  if (!isCloudOAuth || status !== 401 || typeKey || (detail && code !== 'TF400813')) return undefined
  return {
    reason: 'oauth-app-not-allowed',
    ...(code && { code }),
    ...(organizationUrl && { remedyUrl: `${organizationUrl}/_settings/organizationPolicy` }),
  }
}
