/** The baseline of the list benchmark: plain texts in a FlatList, without records, actions or selection. */
import { AppRegistry, FlatList, StyleSheet, Text, View } from 'react-native';

type Row = { [name: string]: any };

interface Question {
  address: string;
  headers: { [name: string]: string };
  fields: string[];
  /**
   * How many rows the FlatList draws in its first pass.
   */
  first_rows: number;
}

/**
 * The rows are fetched and parsed before anything is mounted, so the host stays empty until the
 * list can show its first row.
 */
async function show(host: HTMLElement, { address, headers, fields, first_rows }: Question) {
  const rows: Row[] = await (await fetch(address, { headers })).json();
  // A related record's name wins over the raw value: with `product` 5 and `product.` holding the
  // `rec_name` "Coffee", the text is "Coffee". Null or absent values become an empty text.
  const text = (row: Row, name: string) => String(row[`${name}.`]?.rec_name ?? row[name] ?? '');
  const List = () => (
    <FlatList
      data={rows}
      style={styles.list}
      initialNumToRender={first_rows}
      keyExtractor={row => String(row.id)}
      renderItem={({ item }) => (
        <View style={styles.card}>
          <Text style={styles.title}>{item.reference}</Text>
          {fields.map(name => (
            <Text key={name} numberOfLines={1} style={styles.value}>
              <Text style={styles.label}>{name}: </Text>
              {text(item, name)}
            </Text>
          ))}
        </View>
      )}
    />
  );
  AppRegistry.registerComponent('bare', () => List);
  // In the browser the root tag is a DOM element, which the types of React Native do not accept,
  // hence the cast.
  AppRegistry.runApplication('bare', { rootTag: host as any });
}

const styles = StyleSheet.create({
  list: { flex: 1 },
  card: { padding: 12, marginBottom: 8, borderWidth: 1, borderRadius: 8 },
  title: { fontSize: 15, lineHeight: 32, fontWeight: '600' },
  value: { fontSize: 15, lineHeight: 22 },
  label: { fontSize: 12 },
});

// The bundle is a plain script without exports, so the page can reach the function only through a
// global name.
Object.assign(globalThis, { show_bare_list: show });
