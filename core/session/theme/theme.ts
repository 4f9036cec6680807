import { action, observable, observableRef } from 'mobx';
import { frozen } from '../../expr/common/data';
import { readFile } from '../../expr/common/files';
import { environment } from '../../expr/environment';
import type { Connection } from '../connection/connection';
import { is_object, same_id, Unreachable } from '../requests/answers';
import { is_lost } from '../requests/failures';
import { latest_only } from '../requests/latest';
import { ask, ask_or_reject, is_anything, is_id, list_of, object_with } from '../requests/reading';
import { Retry } from '../requests/retry';
import type { DownloadedFile } from '../types';
import { getRGBValues, hexAToRGB, hexAToRGBA, lighten, readable } from './colours';
import { default_logo } from './default-logo';

export * from './colours';

export interface ThemeValues {
  id?: number | string;
  primary: string;
  secondary: string;
  logo?: string;
  has_favicon?: boolean;
  tab_name?: string;
  light_selected?: string;
  light_selected_secondary?: string;
  [key: string]: unknown;
}

interface TooltipTemplate {
  id: number | string;
  [key: string]: unknown;
}

const is_templates = list_of(object_with<TooltipTemplate>({ id: is_id }));
/** Undefined means that the device is offline and has no copy. */
const is_some_answer = (answer: unknown): answer is unknown => answer !== undefined;
/** An empty object says that the server has no theme. */
const is_theme_or_none = object_with<Partial<ThemeValues>>({});
const is_theme = (answer: unknown): answer is Partial<ThemeValues> =>
  is_theme_or_none(answer) && !!Object.keys(answer).length;

/** The colours and the logo until the server has sent its own, and where it has none. */
export const default_theme: ThemeValues = Object.freeze({
  primary: '#195fc7',
  light_selected: 'rgba(127,197,255,.3)',
  secondary: '#dc004e',
  logo: default_logo,
});

export function isImageResponse(answer: unknown): answer is DownloadedFile {
  if (!is_object(answer) || !(answer.data instanceof Blob)) return false;
  return String(answer.mimetype || answer.data.type || '').startsWith('image/');
}

export function withDefaultThemeValues(answer?: { [key: string]: unknown } | null | false): ThemeValues {
  const given = Object.entries(answer || {}).filter(([, value]) => value != null && value !== '');
  return { ...default_theme, ...Object.fromEntries(given) };
}

/** The colours and the logo that the server gives the host, over built-in ones. `start` loads them. */
export class Theme {
  @observableRef accessor values: ThemeValues = default_theme;
  @observable accessor logo = '';
  @observable accessor ready = false;
  /** True until a load has succeeded. */
  @observable accessor default = true;
  tooltip_templates: TooltipTemplate[] = [];
  private readonly loads = latest_only();
  private under_way: { from: string | false; load: Promise<Theme> } | undefined;
  private readonly retry: Retry;
  private disposed = false;

  constructor(readonly connection: Connection) {
    this.retry = new Retry(undefined, connection);
  }

  start() {
    this.disposed = false;
    if (this.connection.api_path) void this.getTheme();
    else this.setTheme(default_theme);
  }

  dispose() {
    this.disposed = true;
    this.retry.stop();
  }

  async getTooltipTemplates(theme_id: number | string): Promise<TooltipTemplate[]> {
    const path = '/theme/tooltip_templates';
    // A server without templates may answer anything. That is no reason to load the whole theme again.
    const answer = await ask_or_reject(this.connection, path, { theme_id }, is_anything, { cached: true });
    return is_templates(answer) ? answer : [];
  }

  @action setTooltipTemplates(templates: TooltipTemplate[]) {
    this.tooltip_templates = frozen(templates);
  }

  /**
   * Loads the theme, and never rejects. After a failure there are still values to draw with, and it goes on trying in
   * the background. Callers who ask one server at the same time share one load.
   */
  getTheme(): Promise<Theme> {
    const from = this.connection.api_path;
    if (this.under_way?.from === from) return this.under_way.load;
    const under_way = { from, load: this.load_and_apply() };
    this.under_way = under_way;
    void under_way.load.then(() => {
      if (this.under_way === under_way) this.under_way = undefined;
    });
    return under_way.load;
  }

  private async load_and_apply(): Promise<Theme> {
    const is_latest = this.loads();
    let is_found = false;
    try {
      const values = await this.load(is_latest, found => {
        // The colours apply at once, because the pictures may take long or be missing without a network.
        if (is_latest() && this.default) this.setTheme(found);
        is_found = true;
      });
      if (!is_latest()) return this;
      this.retry.stop();
      this.setDefault(false);
      this.setTheme(values);
    } catch {
      if (!is_latest()) return this;
      // Values that the server has given before stay.
      if (this.default && !is_found) this.setTheme(default_theme);
      if (!this.disposed) this.retry.later(() => this.getTheme());
    }
    return this;
  }

  private async load(
    is_latest: () => boolean,
    on_values: (values: ThemeValues) => void,
  ): Promise<ThemeValues> {
    const in_page = environment() === 'web';
    const host = in_page ? globalThis.location.host : '';
    const path = '/theme/host_theme';
    // An answer that says nothing must not replace a theme that is known.
    const fits = this.default ? is_theme_or_none : is_theme;
    const options = { cached: true, insist: true };
    const theme = await ask_or_reject(this.connection, path, { host }, fits, options);
    if (!theme || !is_id(theme.id)) return default_theme;
    const theme_id = theme.id;
    const values = withDefaultThemeValues(theme);
    on_values(values);

    const logo = await this.get_file('/theme_logo', theme_id);
    if (!is_latest()) return default_theme;
    if (!isImageResponse(logo)) this.setLogo(default_logo);
    else if (in_page) {
      this.setLogo(URL.createObjectURL(logo.data));
      if (theme.has_favicon) {
        const icon = await this.get_file('/theme/favicon', theme_id);
        if (isImageResponse(icon)) this.setFavicon(URL.createObjectURL(icon.data));
      }
    } else {
      // Not waited for: the default logo shows until the file is read.
      readFile(logo.data, 'data_url').then(
        url => is_latest() && this.setLogo(url),
        () => is_latest() && this.setLogo(default_logo),
      );
    }
    this.setTooltipTemplates(await this.getTooltipTemplates(theme_id));
    return values;
  }

  /** Rejects when no answer came, so that the theme is loaded again. Servers without such a file may answer anything. */
  private async get_file(path: string, theme_id: number | string): Promise<unknown> {
    const answer = await ask(this.connection, path, { theme_id }, is_some_answer, { blob: true });
    if (is_lost(answer)) throw new Unreachable(`${path} was not answered`);
    return answer;
  }

  @action setLogo(logo: string) {
    if (this.logo.startsWith('blob:') && this.logo !== logo) URL.revokeObjectURL(this.logo);
    this.logo = logo;
  }

  /** Only for the browser host. */
  setFavicon(url?: string) {
    let link = document.querySelector<HTMLLinkElement>('link[rel~="icon"]');
    if (!link) {
      link = document.createElement('link');
      link.rel = 'icon';
      document.head.appendChild(link);
    }
    if (url) link.href = url;
  }

  getTooltipTemplate(id: number | string): TooltipTemplate | undefined {
    return this.tooltip_templates.find(template => same_id(template.id, id));
  }

  @action setDefault(is_default: boolean) {
    this.default = is_default;
  }

  @action setReady(ready: boolean) {
    this.ready = ready;
  }

  @action setTheme(given: ThemeValues): this {
    const primary = given.primary && readable(given.primary);
    const secondary = given.secondary && readable(given.secondary);
    const values = { ...given, primary, secondary };
    if (primary) values.light_selected = hexAToRGBA(lighten(primary, 40), '.3');
    if (secondary) values.light_selected_secondary = hexAToRGBA(lighten(secondary, 40), '.3');
    this.values = values;
    if (!this.logo) this.setLogo(values.logo || default_logo);
    if (environment() === 'web') this.setWebTheme(values);
    this.setReady(true);
    return this;
  }

  /** Only for the browser host: sets the colours that its style sheets read. */
  setWebTheme({ primary, secondary }: ThemeValues) {
    const properties = {
      '--color-primary': getRGBValues(hexAToRGB(primary)),
      '--color-contrast-primary': 'rgb(255,255,255)',
      '--color-lighten-primary': lighten(primary, 12),
      '--color-secondary': getRGBValues(hexAToRGB(secondary)),
      '--color-lighten-secondary': lighten(secondary, 12),
      '--color-disabled': '#f3f4f6',
      '--color-light-selected': hexAToRGBA(lighten(primary, 40), '.3'),
      '--color-secondary-light-selected': hexAToRGBA(lighten(secondary, 40), '.3'),
      'font-size': '1rem',
    };
    const { style } = document.documentElement;
    for (const [name, value] of Object.entries(properties)) style.setProperty(name, value);
  }
}
