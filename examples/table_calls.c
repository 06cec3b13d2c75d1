/* table_calls TABLE COUNT [COMMAND]
 *
 * Creates a table and puts COUNT rows into it. Half-way it runs the shell command COMMAND, if
 * given. Then it gets a row, counts with an increment and scans with a filter.
 */
#include <errno.h>
#include <semaphore.h>
#include <stdatomic.h>
#include <stdlib.h>
#include <string.h>
#include <vorl/tables.h>

#define BYTES(text) (const byte_t*)(text), strlen(text)

static const char* table;
static hb_client_t client;

static void must(int err, const char* what) {
  if (err == 0) return;
  fprintf(stderr, "Can't %s: %s (%d)\n", what, strerror(err), err);
  exit(1);
}

/* The main thread sends one operation at a time and waits here for its callback. */
static sem_t answered;
static int answer;
static hb_result_t answered_row;

static void await(const char* what) {
  while (sem_wait(&answered) != 0) continue;
  must(answer, what);
}

static void on_end(int32_t err, void* handle, void* extra) {
  (void)handle, (void)extra;
  answer = err;
  sem_post(&answered);
}

static void on_row(int32_t err, hb_client_t sender, void* op, hb_result_t row, void* extra) {
  (void)sender;
  answered_row = row;
  on_end(err, op, extra);
}

static void create_table(hb_connection_t connection) {
  hb_admin_t admin;
  hb_columndesc family;
  must(hb_admin_create(connection, &admin), "make an admin");
  must(hb_coldesc_create(BYTES("contact"), &family), "describe a family");
  must(hb_admin_table_create(admin, NULL, table, &family, 1), "create the table");
  hb_coldesc_destroy(family);
  hb_admin_destroy(admin, on_end, NULL);
  await("end the admin");
}

/* A put copies no key or value: they live here until the put's callback frees them. */
struct user {
  char key[24];
  char mail[40];
};
static atomic_int stored;

static void on_put(int32_t err, hb_client_t sender, hb_put_t put, hb_result_t none, void* user) {
  (void)sender, (void)none;
  if (err == 0) stored++;
  hb_mutation_destroy(put);
  free(user);
}

static void put_user(int number) {
  struct user* user = malloc(sizeof *user);
  hb_put_t put;
  must(user ? 0 : ENOMEM, "make a row");
  snprintf(user->key, sizeof user->key, "user%07d", number);
  snprintf(user->mail, sizeof user->mail, "user%d@example.org", number);
  hb_put_create(BYTES(user->key), &put);
  hb_mutation_set_table(put, table, strlen(table));
  hb_put_add_column(put, BYTES("contact"), BYTES("mail"), BYTES(user->mail));
  hb_mutation_send(client, put, on_put, user);
}

/* Waits for all puts. The program calls this during its puts too, not only after the last one: the
 * library refuses a put while 10,000 operations are queued. */
static void flush(void) {
  hb_client_flush(client, on_end, NULL);
  await("flush");
}

static void get_user(const char* key) {
  hb_get_t get;
  const hb_cell_t* cell;
  hb_get_create(BYTES(key), &get);
  hb_get_set_table(get, table, strlen(table));
  hb_get_send(client, get, on_row, NULL);
  await("get a row");
  must(answered_row ? 0 : ENOENT, "find the row");
  must(hb_result_get_cell(answered_row, BYTES("contact"), BYTES("mail"), &cell), "find its cell");
  printf("  %s has contact:mail = %.*s\n", key, (int)cell->value_len, cell->value);
  hb_result_destroy(answered_row);
  hb_get_destroy(get);
}

static void count_visits(const char* key, int times) {
  const hb_cell_t column = {.family = (byte_t*)"contact",
                            .family_len = 7,
                            .qualifier = (byte_t*)"visits",
                            .qualifier_len = 6};
  hb_increment_t increment;
  int64_t visits = 0;
  hb_increment_create(BYTES(key), &increment);
  hb_mutation_set_table(increment, table, strlen(table));
  hb_increment_add_column(increment, &column, 1);
  for (int i = 0; i < times; i++) {
    const hb_cell_t* cell;
    hb_mutation_send(client, increment, on_row, NULL);
    await("count");
    must(hb_result_get_cell_at(answered_row, 0, &cell), "find the counter");
    memcpy(&visits, cell->value, sizeof visits);
    hb_result_destroy(answered_row);
  }
  printf("  %s has been counted %lld times\n", key, (long long)visits);
  hb_mutation_destroy(increment);
}

/* The callback for each batch of rows. It asks for the next batch, until one is empty. */
static void on_batch(int32_t err, hb_scanner_t scanner, hb_result_t* rows, size_t n, void* found) {
  for (size_t i = 0; i < n; i++) hb_result_destroy(rows[i]);
  *(size_t*)found += n;
  if (n > 0) {
    hb_scanner_next(scanner, on_batch, found);
  } else {
    on_end(err, scanner, NULL);
  }
}

static void scan(const char* filter) {
  hb_scanner_t scanner;
  size_t found = 0;
  hb_scanner_create(client, &scanner);
  hb_scanner_set_table(scanner, table, strlen(table));
  must(hb_scanner_set_filter(scanner, BYTES(filter)), "read the filter");
  hb_scanner_next(scanner, on_batch, &found);
  await("scan");
  printf("  %zu rows pass %s\n", found, filter);
  hb_scanner_destroy(scanner, on_end, NULL);
  await("end the scan");
}

int main(int argc, char** argv) {
  const int count = argc == 3 || argc == 4 ? atoi(argv[2]) : 0;
  hb_connection_t connection;
  if (count < 10) return fputs("usage: table_calls TABLE COUNT [COMMAND]\n", stderr), 2;
  table = argv[1];
  sem_init(&answered, 0, 0);
  must(hb_connection_create(NULL, NULL, &connection), "connect");
  must(hb_client_create(connection, &client), "make a client");
  create_table(connection);

  for (int i = 0; i < count; i++) {
    if (i == count / 2 && argc == 4) must(system(argv[3]) ? ECHILD : 0, "run the command");
    if (i % 5000 == 4999) flush();
    put_user(i);
  }
  flush();
  printf("  %d of %d rows are stored\n", stored, count);
  get_user("user0000007");
  count_visits("user0000007", 3);
  scan("ValueFilter(=, 'substring:77@')");

  hb_client_destroy(client, on_end, NULL);
  await("end the client");
  hb_connection_destroy(connection);
  return stored != count;
}
