import { Component, type ReactNode } from 'react';

interface BoundaryProps {
  /** What is drawn. Another one is tried again. */
  subject: unknown;
  instead(error: unknown, again: () => void): ReactNode;
  children?: ReactNode;
}

interface BoundaryState {
  subject?: unknown;
  fault?: { error: unknown };
}

/** What can't be drawn shows as something else, and takes nothing around it along. */
export class Boundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = {};

  static getDerivedStateFromError(error: unknown): BoundaryState {
    return { fault: { error } };
  }
  static getDerivedStateFromProps({ subject }: BoundaryProps, state: BoundaryState): BoundaryState | null {
    return subject === state.subject ? null : { subject, fault: undefined };
  }
  private readonly again = () => this.setState({ fault: undefined });

  override render() {
    const { fault } = this.state;
    return fault ? this.props.instead(fault.error, this.again) : this.props.children;
  }
}
