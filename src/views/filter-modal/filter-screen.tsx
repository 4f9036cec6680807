/*
 * Shows the filters of a screen in a sheet, below pickers for sorting and grouping if the screen
 * is a spreadsheet. The filters and their values live in `screen.filters`; the only state kept
 * here is the name of the focused field. The button in the footer and the submit of a filter both
 * call the same `search`, which closes the sheet through `toogleFilters` once the search is
 * accepted.
 */
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { Screen } from '../../../core/screens/screen/screen';
import { SpreadsheetScreen } from '../../../core/screens/spreadsheet';
import { useTranslate } from '../../hooks/translate';
import { Button, Sheet, spacing, useTokens } from '../../ui';
import { Filter } from './filter';
import { GroupByWidget, SortWidget } from './pickers';

interface FilterScreenProps {
  open: boolean;
  /** Closes the sheet. */
  toogleFilters(): void;
  screen: Screen;
}

/**
 * An observer of its own, so that adding or removing a filter redraws the rows without the sheet
 * around them.
 */
const Content = observer(({ screen, search }: { screen: Screen; search(): void }) => {
  const { colors } = useTokens();
  // Kept here and not in each filter, because the rows share one focus: choosing a field in one
  // row replaces the name set by another.
  const [focusedField, setFocus] = useState<string>();
  const { filters } = screen;
  // Without filters the sheet stays empty, and its search button only closes it.
  if (!filters) return null;
  // A dashboard has filters, but no rows to sort or group.
  const list = screen instanceof SpreadsheetScreen && screen;
  return (
    <View style={styles.content}>
      {list && list.smart_sort_options.length ? <SortWidget screen={list} /> : null}
      {list && list.group_by_fields.length ? <GroupByWidget screen={list} /> : null}
      {filters.active_filters.map((filter, index) => (
        <View key={filter.id} style={[styles.filter, { borderColor: colors.border.subtle }]}>
          <Filter
            index={index}
            filter={filter}
            record={filters.record}
            removeFilter={row => filters.removeFilter(row)}
            focusedField={focusedField}
            setFocus={setFocus}
            focusNextField={() => undefined}
            onSubmit={search}
          />
        </View>
      ))}
    </View>
  );
});

/** The sheet to filter a dashboard, or to filter, sort and group a list. */
export const FilterScreen = observer(({ open, toogleFilters, screen }: FilterScreenProps) => {
  const translate = useTranslate();
  const title = translate('Search');
  // `search` reports missing or invalid values. Then the sheet stays open.
  const search = () => {
    // With no filters there is nothing to check, so the sheet closes at once. Otherwise it closes
    // only on a truthy result of `search(false)`.
    if (!screen.filters || screen.filters.search(false)) toogleFilters();
  };
  return (
    <Sheet
      wide
      open={open}
      title={title}
      onClose={toogleFilters}
      close_label={translate('Close')}
      footer={
        <View style={styles.foot}>
          <Button
            variant="transparent"
            title={`+ ${translate('Add filter')}`}
            onPress={() => screen.filters && screen.filters.addFilter()}
          />
          <Button title={title} style={styles.search} onPress={search} />
        </View>
      }
    >
      <Content screen={screen} search={search} />
    </Sheet>
  );
});

const styles = StyleSheet.create({
  content: { padding: spacing.lg, gap: spacing.md },
  filter: { paddingTop: spacing.md, borderTopWidth: 1 },
  foot: { width: '100%', flexDirection: 'row', justifyContent: 'space-between' },
  search: { minWidth: '40%' },
});
