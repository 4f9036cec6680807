import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Platform, StyleSheet, Text, TextInput, View } from 'react-native';
import { folded } from '../../../core/expr/common/accents';
import { useTranslate } from '../../hooks/translate';
import { arrow_keys, focus_within } from '../../host/keys';
import {
  Button,
  fills_row,
  Icon,
  no_outline,
  radii,
  Sheet,
  spacing,
  typography,
  useTokens,
  VirtualList,
} from '../../ui';
import { Item, type Option } from './selection-item';

interface ListProps<O> {
  open: boolean;
  title?: string;
  options: readonly O[];
  rec_name: string;
  onClose(): void;
  /** The current choice, ticked when the list opens. Without it, `multi` keeps the ticks of the last time. */
  picked?: readonly O[];
  /** Identifies an entry, for options that can be loaded again while the list is open. */
  item_key?(item: O): unknown;
  /** Shown above the entries, for example when some could not be loaded. */
  notice?: ReactNode;
  /** Called by the entry "None". Without this property, the list has no such entry. */
  onEmpty?(): void;
}

type SelectionListProps<O> = ListProps<O> &
  ({ multi?: false; itemCallback(item: O): void } | { multi: true; itemCallback(items: O[]): void });

/**
 * A list over the screen to choose from. With `multi`, "OK" returns all chosen entries. So do a tap beside the list and
 * the back key, which would otherwise undo the user's ticks. Only the close button leaves everything as it was.
 */
export function SelectionList<O extends object>(props: SelectionListProps<O>) {
  const [kept_picks, keep_picks] = useState<readonly O[]>([]);
  if (!props.open) return null;
  return <OpenList {...props} kept_picks={kept_picks} keep_picks={keep_picks} />;
}

type OpenListProps<O> = SelectionListProps<O> & {
  kept_picks: readonly O[];
  keep_picks(picks: readonly O[]): void;
};

/** Lists with fewer entries have no search box. */
const worth_searching = 9;

function OpenList<O extends object>(props: OpenListProps<O>) {
  const { title, options, rec_name, onClose, multi, picked, item_key = item => item } = props;
  const translate = useTranslate();
  const { colors } = useTokens();
  const [former_picks] = useState(picked ?? props.kept_picks);
  const [picks, set_picks] = useState(former_picks);
  const [search, set_search] = useState('');

  const has = (items: readonly O[], item: O) => items.some(other => item_key(other) === item_key(item));
  const press = (item: O) => {
    if (!props.multi) return props.itemCallback(item);
    const next = has(picks, item)
      ? picks.filter(other => item_key(other) !== item_key(item))
      : [...picks, item];
    set_picks(next);
    props.keep_picks(next);
  };

  const role = multi ? 'checkbox' : 'option';
  const list = useRef<View>(null);
  const scroller = useRef<VirtualList<O>>(null);
  const searchable = options.length >= worth_searching;
  useEffect(() => {
    if (!searchable) focus_within(list.current, role);
  }, [searchable, role]);

  const wanted = folded(search.trim());
  const rows = wanted ? options.filter(item => folded((item as Option)[rec_name]).includes(wanted)) : options;
  const confirm = props.multi && (() => props.itemCallback([...picks]));
  const footer = confirm ? (
    <Button title="OK" style={styles.ok} onPress={confirm} />
  ) : props.onEmpty ? (
    <Button title={translate('None')} variant="transparent" onPress={props.onEmpty} />
  ) : undefined;
  return (
    <Sheet
      open
      steady={searchable}
      title={title}
      onClose={onClose}
      onLeave={confirm && picks !== former_picks ? confirm : onClose}
      close_label={translate('Close')}
      scroll={false}
      footer={footer}
    >
      <View ref={list} {...arrow_keys(role)} style={styles.shrink}>
        {searchable ? (
          <View style={[styles.search, { borderColor: colors.border.subtle }]}>
            <Icon name="search" size={20} color={colors.text.muted} />
            <TextInput
              role="searchbox"
              aria-label={translate('Search')}
              placeholder={translate('Search')}
              placeholderTextColor={colors.text.muted}
              value={search}
              onChangeText={text => {
                set_search(text);
                scroller.current?.scrollToOffset({ offset: 0, animated: false });
              }}
              // No `autoFocus` on phones, where the keyboard would cover the entries.
              autoFocus={Platform.OS === 'web'}
              autoCorrect={false}
              returnKeyType="done"
              submitBehavior="submit"
              onSubmitEditing={() => {
                if (rows.length === 1) press(rows[0]);
                else focus_within(list.current, role);
              }}
              style={[styles.input, no_outline, { color: colors.text.primary }]}
            />
          </View>
        ) : null}
        {props.notice}
        <VirtualList
          ref={scroller}
          rows={rows}
          // With a stable key, an entry stays under the user's finger when the options are loaded again.
          row_key={(item, place) => (props.item_key ? String(item_key(item)) : place)}
          extraData={picks}
          style={styles.list}
          empty={
            props.notice && !options.length ? null : (
              <View style={styles.empty}>
                <Text style={[typography.body, { color: colors.text.muted }]}>{translate('No results')}</Text>
              </View>
            )
          }
          render_row={item => (
            <Item
              item={item}
              rec_name={rec_name}
              multi={multi}
              onPress={press}
              isSelected={one => has(picks, one)}
            />
          )}
        />
      </View>
    </Sheet>
  );
}

const styles = StyleSheet.create({
  shrink: { flexShrink: 1 },
  search: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    paddingHorizontal: spacing.lg,
    borderBottomWidth: 1,
  },
  input: { ...fills_row, minHeight: 48, fontSize: 16, borderRadius: radii.sm },
  list: { flexGrow: 0, flexBasis: 'auto' },
  empty: { alignItems: 'center', padding: spacing.xl },
  ok: { minWidth: '40%' },
});
