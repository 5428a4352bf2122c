import { spawn } from 'node:child_process'
import { buffer } from 'node:stream/consumers'
import type { HostAnswer, HostRequest, StandIn } from './stand-in.ts'

const gitPaths = /\/(info\/refs|git-upload-pack|git-receive-pack)$/

/** The stand-in, also serving the repositories under `root` to git, but only for this `Authorization` header. */
export function withGitOverHttp(
  standIn: StandIn,
  { root, authorization, hostName }: { root: string; authorization: string; hostName?: string },
): StandIn {
  return {
    hostNames: hostName ? [...standIn.hostNames, hostName] : standIn.hostNames,
    handle(request) {
      if (!gitPaths.test(request.url.pathname)) return standIn.handle(request)
      if (request.headers.authorization === authorization) return runHttpBackend(root, request)
      // Git asks without credentials at first; this challenge makes it ask again with them.
      return { status: 401, headers: { 'www-authenticate': 'Basic realm="git"' } }
    },
  }
}

async function runHttpBackend(root: string, { method, url, headers, body }: HostRequest): Promise<HostAnswer> {
  const backend = spawn('git', ['http-backend'], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: {
      PATH: process.env.PATH,
      GIT_PROJECT_ROOT: root,
      GIT_HTTP_EXPORT_ALL: '1',
      GIT_PROTOCOL: String(headers['git-protocol'] ?? ''),
      REMOTE_USER: 'tester',
      REQUEST_METHOD: method,
      PATH_INFO: decodeURIComponent(url.pathname),
      QUERY_STRING: url.search.slice(1),
      CONTENT_TYPE: headers['content-type'],
      CONTENT_LENGTH: String(body.length),
      HTTP_CONTENT_ENCODING: headers['content-encoding'],
    },
  })
  // A backend that exits before it has read the body breaks the pipe, and without a listener that
  // `error` event would end the whole process.
  backend.stdin.on('error', () => {}).end(body)
  const output = await buffer(backend.stdout)
  const headEnd = output.indexOf('\r\n\r\n')
  const lines = String(output.subarray(0, headEnd)).split('\r\n')
  // `Status: 404 Not Found` becomes 404; a CGI answer without that line means 200.
  const { Status = '200', ...answerHeaders } = Object.fromEntries(lines.map((line) => line.split(': ', 2)))
  return { status: Number.parseInt(Status), headers: answerHeaders, body: output.subarray(headEnd + 4) }
}
