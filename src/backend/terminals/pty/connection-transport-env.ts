import type { ExtraEnv } from './terminal-launch.ts'

/**
 * Variables that tell a shell over which way its window reaches this machine. Over SSH they are those that a sign-in
 * with a terminal would set. By them, programs know that nobody sits here to see a window or a browser, and prompts
 * name the host.
 */
export const connectionTransportEnv = (
  transport: unknown,
  { SSH_CONNECTION = '127.0.0.1 0 127.0.0.1 22' }: NodeJS.ProcessEnv = process.env,
): ExtraEnv | undefined => (transport === 'ssh' ? { SSH_CONNECTION, SSH_TTY: '/dev/tty' } : undefined)
