import { createPageValue } from '#ui/foundation/page-value.ts'

/** The event with which some browsers let a page offer its own installation. */
interface InstallPromptEvent extends Event {
  prompt(): Promise<unknown>
}

/** Null where the page can't be installed, or is already. */
export const installPrompt = createPageValue<InstallPromptEvent | null>(null)

/** The browser tells once, soon after the page has loaded. */
export function followInstallPrompt(): () => void {
  const offer = (event: Event) => {
    event.preventDefault()
    installPrompt.set(event as InstallPromptEvent)
  }
  const forget = () => installPrompt.set(null)
  window.addEventListener('beforeinstallprompt', offer)
  window.addEventListener('appinstalled', forget)
  return () => {
    window.removeEventListener('beforeinstallprompt', offer)
    window.removeEventListener('appinstalled', forget)
  }
}

/** An offer can be taken up once. */
export function installApp(): void {
  const offered = installPrompt.read()
  installPrompt.set(null)
  void offered?.prompt()
}
