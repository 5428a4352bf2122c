import { runExecFile } from '#backend/foundation/processes/run-program.ts'

/** Where a back end inside a WSL distribution finds a file that Windows names; null when it can't get at it. */
export async function fromWindowsPath(path: string, distro: string): Promise<string | null> {
  const share = /^[\\/]{2}wsl(?:\$|\.localhost)[\\/]([^\\/]+)(.*)$/is.exec(path)
  if (share) return share[1]!.toLowerCase() === distro.toLowerCase() ? share[2]!.replaceAll('\\', '/') || '/' : null
  if (!/^[a-z]:[\\/]/i.test(path)) return null
  // Only WSL knows where it has mounted a drive.
  const { exitCode, stdout } = await runExecFile('wslpath', ['-u', path])
  return exitCode === 0 ? stdout.replace(/\n$/, '') : null
}
