import { filterBreadcrumb, filterCrashEvent, scrubCrashSpan } from './crash-event.ts'

export interface ReportContext {
  tags?: Record<string, string>
  extra?: Record<string, unknown>
  /** Reports with the same texts count as one failure. */
  fingerprint?: string[]
}

/** The library that collects errors and sends them to the crash-report service. */
export interface CrashClient {
  start(options: CrashReporterOptions): void
  capture(error: unknown, context?: ReportContext): void
}

/** What the build says about crash reports. */
export interface CrashReportBuild {
  /** The address of the service's project with its public key; empty switches crash reports off. */
  dsn: string
  environment: string
  version: string
}

export type CrashReporterOptions = ReturnType<typeof crashReporterOptions>

export function crashReporterOptions(
  { dsn, environment, version }: CrashReportBuild,
  env: Record<string, string | undefined>,
) {
  return {
    dsn,
    // A developer's own runs must not be counted among the users'.
    environment: env.NODE_ENV === 'development' ? 'development' : environment,
    release: `orvane@${version}+${environment}`,
    tracesSampleRate: 0.1,
    includeLocalVariables: false,
    runtimeChannelInjection: false,
    maxValueLength: 1024,
    normalizeDepth: 5,
    dataCollection: {
      userInfo: false,
      cookies: false,
      httpHeaders: { request: ['user-agent'], response: false },
      httpBodies: false,
      urlQueryParams: false,
      aiInputs: false,
      aiOutputs: false,
      databaseQueryData: false,
      queueData: false,
      graphqlDocuments: false,
      graphqlVariables: false,
      stackFrameVariables: false,
    },
    beforeSend: (event: unknown, hint?: { originalException?: unknown }) =>
      filterCrashEvent(event, hint?.originalException),
    beforeBreadcrumb: filterBreadcrumb,
    beforeSendSpan: scrubCrashSpan,
  }
}

let capture: CrashClient['capture'] | undefined

/**
 * Starts the crash reporter and connects `reportError` to it. False when the build has no service to report to.
 * @uncalled
 */
export function initCrashReporter({
  client,
  build,
  env = process.env,
}: {
  client: CrashClient
  build: CrashReportBuild
  env?: Record<string, string | undefined>
}): boolean {
  if (!build.dsn) return false
  client.start(crashReporterOptions(build, env))
  capture = (error, context) => client.capture(error, context)
  return true
}

/** Hands an unexpected error to the crash reporter. Does nothing before `initCrashReporter`, and never throws. */
export function reportError(error: unknown, context?: ReportContext): void {
  try {
    capture?.(error, context)
  } catch {
    // A report must not become a failure of the work that went wrong.
  }
}
