/*
 * Catches errors thrown while its children render, logs them and shows a message with a retry
 * button in their place. The error lives in the state until the user retries or the path changes;
 * either way the children are rendered anew.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { Button } from '../ui/button.tsx';
import styles from './route-error-boundary.module.css';

interface Props {
  /** The error is cleared when the path changes. Omit around the whole window. */
  path?: string;
  children: ReactNode;
}

interface State {
  error?: Error;
  path?: string;
}

const MAX_STACK = 500;

/** Keeps a render error from leaving the window blank. */
export class RouteErrorBoundary extends Component<Props, State> {
  override state: State = { path: this.props.path };

  static getDerivedStateFromError(error: Error): Partial<State> {
    return { error };
  }

  /**
   * Runs before every render, also the one after an error. With the same path it must return null,
   * or it would wipe the error that was just caught.
   */
  static getDerivedStateFromProps({ path }: Props, state: State): State | null {
    return path === state.path ? null : { path, error: undefined };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    const stack = componentStack ? ` | ${componentStack.slice(0, MAX_STACK)}` : '';
    // A failed log write is swallowed, so that it doesn't raise an unhandled rejection.
    zarn.log.write('error', `RouteErrorBoundary: ${error.message}${stack}`).catch(() => undefined);
  }

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    const fallback = (
      <div className={styles.fallback} role="alert">
        <h1 className={styles.title}>页面出错了</h1>
        <p className={styles.message}>{error.message || '未知错误'}</p>
        <Button onClick={() => this.setState({ error: undefined })}>重试</Button>
      </div>
    );
    // Around the whole window the page's own `main` is gone, so the fallback brings one.
    return this.state.path === undefined ? <main className={styles.window}>{fallback}</main> : fallback;
  }
}
