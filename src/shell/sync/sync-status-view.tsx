import { EmptyState } from '../../ui';

export const SyncStatusView = () => <EmptyState icon="sync" title="Status" />;
