/*
 * Takes a server address from a saved row or from the form and hands it on once that server has
 * answered a probe. Both ways end in `connect`, which probes the origin, settles which address to
 * keep and then calls `onConnect`. The form's text is normalized and validated before that, while
 * a saved address goes to the probe as it is. `busy` ties the parts together: it holds the origin
 * being tried, disables the rows and the button's normal state, and tells which row is connecting.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { defaultFavoriteLabel, probeErrorMessage, probeServer, type ServerFavorite } from '../../../core';
import { Button, CheckBox, radii, spacing, TextField, typography, useTokens } from '../../ui';
import { hosted_server, local_server, normalizeMobileApiBase, validateMobileApiBase } from './address';
import type { ConnectOptions } from './choice';
import { email_input } from './email-input';
import { FavoriteRow } from './favorite-row';
import { ServerPage } from './page';
import { getStoredLoginEmail, mobileServerFavorites, settled_origin } from './stored';

interface MobileServerUrlSetupProps {
  /** Called with a server that has just answered a probe. */
  onConnect(origin: string, options: ConnectOptions): Promise<unknown>;
  /**
   * Only the first render reads this and `initialError`, as the starting state. A later change of
   * the props doesn't reach the field or the message.
   */
  initialUrl?: string;
  initialError?: string;
}

/** Loads the saved servers. One without an e-mail gets the one of the last sign-in there. */
async function saved_servers(): Promise<ServerFavorite[]> {
  const saved = await mobileServerFavorites.list();
  // The e-mails are looked up in parallel, and `Promise.all` keeps the order of the saved list. A
  // lookup that fails gives an empty string, so one unreadable entry doesn't cost the user the
  // whole list. The e-mail found is only added to these copies and isn't written back to the
  // favorites here.
  return Promise.all(
    saved.map(async server => ({
      ...server,
      email: server.email || (await getStoredLoginEmail(server.url)),
    })),
  );
}

/** The screen where the user enters the address of a server, or picks a saved one. */
export function MobileServerUrlSetup({
  onConnect,
  initialUrl = '',
  initialError = '',
}: MobileServerUrlSetupProps) {
  const { colors } = useTokens();
  const [url, set_url] = useState(initialUrl);
  const [label, set_label] = useState('');
  const [email, set_email] = useState('');
  // Applies to the form only. A tap on a saved row passes `remember: true` whatever the box says.
  const [remember, set_remember] = useState(true);
  const [servers, set_servers] = useState<ServerFavorite[]>([]);
  const [error, set_error] = useState(initialError);
  // The origin being tried, or an empty string when idle. It is compared with `server.url`, so an
  // address typed in the form marks a row as connecting only if it equals the saved one.
  const [busy, set_busy] = useState('');

  useEffect(() => {
    // The list can arrive after the screen has gone. The cleanup clears this flag, and the late
    // result is then dropped.
    let shown = true;
    void saved_servers().then(found => shown && set_servers(found));
    return () => {
      shown = false;
    };
  }, []);

  async function connect(origin: string, options: ConnectOptions) {
    if (busy) return;
    set_error('');
    set_busy(origin);
    try {
      // A probe without success is a result with a message, not an exception. After a success,
      // `settled_origin` may return another address than the one tried: an http origin that
      // redirects to https becomes the https one, unless a sign-in is stored under the first.
      // `onConnect` must therefore get the settled origin, not `origin`.
      const result = await probeServer(origin);
      if (result.ok) await onConnect(await settled_origin(origin, result), options);
      else set_error(probeErrorMessage(result));
    } catch {
      set_error("This device couldn't store the server. Free some space and try again.");
    } finally {
      // Runs after success as well as failure, so the form can be used again if the screen stays.
      set_busy('');
    }
  }

  // Shared by the button and the keyboard's "go" key in all three text fields. What is passed on
  // is the checked origin, not the typed text, and an address that doesn't pass the check shows
  // its error without any request.
  function submit() {
    if (busy) return;
    const checked = validateMobileApiBase(normalizeMobileApiBase(url));
    if (checked.ok) void connect(checked.origin, { label, email, remember });
    else set_error(checked.error);
  }

  return (
    <ServerPage>
      <Text role="heading" style={[typography.heading, { color: colors.text.primary }]}>
        Connect to server
      </Text>
      {servers.length ? (
        <>
          <Text role="heading" style={[styles.section, { color: colors.text.muted }]}>
            SAVED SERVERS
          </Text>
          <View style={styles.servers}>
            {servers.map(server => (
              <FavoriteRow
                key={server.url}
                favorite={server}
                disabled={!!busy}
                connecting={busy === server.url}
                onConnect={({ url, label, email }) => void connect(url, { label, email, remember: true })}
                onSave={async (url, values) =>
                  set_servers(await mobileServerFavorites.add({ url, ...values }))
                }
                onRemove={async url => set_servers(await mobileServerFavorites.remove(url))}
              />
            ))}
          </View>
          <View style={styles.divider}>
            <View style={[styles.line, { backgroundColor: colors.border.subtle }]} />
            <Text style={[typography.bodySmall, { color: colors.text.muted }]}>
              or connect to another server
            </Text>
            <View style={[styles.line, { backgroundColor: colors.border.subtle }]} />
          </View>
        </>
      ) : null}
      <Text style={[typography.bodySmall, { color: colors.text.muted }]}>
        Enter your Brimora backend URL (no path). Examples: <Text style={styles.mono}>{local_server}</Text> or{' '}
        <Text style={styles.mono}>{hosted_server}</Text>
      </Text>
      <TextField
        label="Server URL"
        value={url}
        onChangeText={text => {
          // The message belongs to the address tried before, so it goes as soon as the text
          // changes.
          set_url(text);
          set_error('');
        }}
        placeholder="https://…"
        keyboardType="url"
        inputMode="url"
        autoCapitalize="none"
        autoCorrect={false}
        returnKeyType="go"
        onSubmitEditing={submit}
      />
      <TextField
        label="Label (optional)"
        value={label}
        onChangeText={set_label}
        placeholder={defaultFavoriteLabel(normalizeMobileApiBase(url)) || 'Production'}
        returnKeyType="go"
        onSubmitEditing={submit}
      />
      <TextField
        {...email_input}
        label="Email (optional)"
        value={email}
        onChangeText={set_email}
        returnKeyType="go"
        onSubmitEditing={submit}
      />
      <CheckBox label="Save this server" value={remember} onChange={set_remember} />
      {error ? (
        <Text
          role="alert"
          style={[styles.error, { color: colors.state.error.fg, backgroundColor: colors.state.error.bg }]}
        >
          {error}
        </Text>
      ) : null}
      <Button size="lg" title={busy ? 'Connecting…' : 'Connect'} loading={!!busy} onPress={submit} />
    </ServerPage>
  );
}

/**
 * The card in `ServerPage` puts `spacing.lg` between its children. The negative margin of
 * `servers` takes `spacing.sm` of that back, which moves the rows closer to their heading.
 */
const styles = StyleSheet.create({
  section: { ...typography.labelSmall, fontWeight: '600', letterSpacing: 0.6 },
  servers: { gap: spacing.sm, marginTop: -spacing.sm },
  divider: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
  line: { flex: 1, height: 1 },
  mono: { fontFamily: 'monospace' },
  error: { ...typography.body, padding: spacing.md, borderRadius: radii.md },
});
