/** The public names of the core, and the one place that fills its class registries. */
export type * from './expr/types';
export type * from './fields/types';
export type * from './records/types';
export type * from './screens/types';
export type * from './session/types';
