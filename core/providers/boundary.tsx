import { Component, type ReactNode } from 'react';

interface BoundaryProps {
  /** What is drawn. After a failure, a new subject is tried again. */
  subject: unknown;
  instead(error: unknown, again: () => void): ReactNode;
  children?: ReactNode;
}

interface BoundaryState {
  subject?: unknown;
  fault?: { error: unknown };
}

/** Shows `instead` when its children can't be drawn, so that everything around them stays. */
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
