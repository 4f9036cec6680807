/** The UI kit. */
export * from './button';
export * from './calendar';
export * from './check-box';
export * from './classes';
export * from './floating-button';
export * from './icon';
export * from './icon-button';
export * from './loading-indicator';
export * from './overlay';
export * from './paper';
export * from './shimmer';
export * from './states';
export * from './text-field';
export * from './toast';
export * from './tokens';
export * from './view-error-boundary';
export * from './virtual-list';
