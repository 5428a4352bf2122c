import { Component, type ReactNode } from 'react'

interface CrashBoundaryProps {
  /** When it changes, what crashed is built anew. */
  resetKey?: unknown
  fallback: (error: unknown) => ReactNode
  children: ReactNode
}

/** Keeps a crash to its own part of the window. The page's root reports every error that is caught here. */
export class CrashBoundary extends Component<CrashBoundaryProps, { crash: { error: unknown } | null }> {
  override state: { crash: { error: unknown } | null } = { crash: null }

  static getDerivedStateFromError(error: unknown) {
    return { crash: { error } }
  }

  override componentDidUpdate({ resetKey }: CrashBoundaryProps) {
    if (this.state.crash && resetKey !== this.props.resetKey) this.#reset()
  }

  #reset = () => this.setState({ crash: null })

  override render() {
    const { crash } = this.state
    return crash ? this.props.fallback(crash.error) : this.props.children
  }
}
