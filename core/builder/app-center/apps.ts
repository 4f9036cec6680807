import { is_text, list_of, object_with, optional } from '../../session/requests/reading';

export interface AppSummary {
  uuid: string;
  is_base?: boolean;
  [more: string]: unknown;
}

interface AppVersion {
  uuid: string;
  /** "draft" until the version is committed. */
  state: string;
  message?: string;
  description?: string;
}

export interface AppDetail extends AppSummary {
  /** The id of the app's record. */
  id?: number;
  name: string;
  versions?: AppVersion[];
  sync?: { installed?: boolean; update_available?: boolean };
}

export const is_app_list = list_of(object_with<AppSummary>({ uuid: is_text }));
export const is_versions = list_of(object_with<AppVersion>({ uuid: is_text }));
/** The answer to a request for one app. */
export const is_app = object_with<AppDetail>({
  uuid: is_text,
  versions: optional(is_versions),
  sync: optional(object_with({})),
});
/** Steps may return the changed app. It is complete only if it has `sync`. */
export const is_detail = (answer: unknown): answer is AppDetail => is_app(answer) && !!answer.sync;

/** What an app needs but doesn't ship. */
export interface CompletenessReport {
  findings?: { kind: string; name: string; evidence?: { where: string }[]; fix?: { text?: string } }[];
  hardcoded_ids?: { where: string }[];
  filter_bars?: { name: string; fix?: { text?: string } }[];
}

export interface FailedStep {
  action?: string;
  error?: string;
}

export const draft_of = (detail: { versions?: AppVersion[] } | null | undefined) =>
  detail?.versions?.find(({ state }) => state === 'draft');

const labels = new Map([
  ['install', 'Install'],
  ['uninstall', 'Uninstall'],
  ['start_vcs', 'Prepare version 1'],
  ['update_from_local', 'Update from local (stage)'],
  ['draft_message', 'Save the version message'],
  ['commit', 'Commit'],
  ['discard_draft', 'Discard draft'],
  ['push', 'Push'],
  ['pull', 'Pull'],
  ['apply_update', 'Apply update'],
  ['resolve', 'Resolve conflicts'],
  ['extra_records', 'Add an extra record'],
]);

/** The label of the step that a request path stands for. */
export function actionLabel(path: string): string {
  const step = path.split('/').filter(Boolean).at(-1) ?? '';
  return labels.get(step) ?? step.replaceAll('_', ' ');
}

/** The question to the agent about a step that failed. */
export function helpMessage(name: string, { action, error }: FailedStep): string {
  return [
    `The App Center action "${action || 'An App Center action'}" failed on the app "${name}" with:`,
    '',
    '```',
    String(error ?? '').trim() || '(no message)',
    '```',
    '',
    'What went wrong, and how do I fix it?',
  ].join('\n');
}

const max_named = 8;

/** The question to the agent about an app that may be incomplete. */
export function completenessMessage(name: string, report: CompletenessReport): string {
  const { findings = [], hardcoded_ids = [], filter_bars = [] } = report;
  const lines = findings.slice(0, max_named).map(({ kind, name: what, evidence, fix }) => {
    const where = evidence?.[0] ? ` (${evidence[0].where})` : '';
    return `- ${kind} "${what}"${where}: ${fix?.text ?? ''}`;
  });
  if (hardcoded_ids[0])
    lines.push(
      `- ${hardcoded_ids.length} hard-coded workflow id(s) in the code (e.g. ${hardcoded_ids[0].where})`,
    );
  for (const { name: bar, fix } of filter_bars.slice(0, max_named))
    lines.push(`- Filter bar of "${bar}": ${fix?.text ?? ''}`);
  return [
    `The App Center says the app "${name}" may be incomplete:`,
    '',
    lines.join('\n'),
    '',
    'Check these and tell me what to pack, depend on or fix.',
  ].join('\n');
}
