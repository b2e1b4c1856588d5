/*
 * Offers the web search services in a section that folds, with the paid ones in a second fold
 * inside it. Both folds, the choice and the typed key are held by Setup, so closing a fold removes
 * its elements but loses nothing. Choosing a card goes to Setup, which redraws, and a chosen paid
 * card then shows its key field directly below itself. When a save finds the search key missing,
 * Setup opens both folds before it moves the focus to that field.
 */
import type { SearchProviderCatalogEntry } from "../../profile/catalogs/search-provider-catalog.ts";
import { currentSearchProvider } from "./form.ts";
import { CHEVRON, ErrorLine, Icon, Star } from "./parts.tsx";
import type { SetupProps } from "./setup-page.tsx";

export function SearchSection({ setup }: SetupProps) {
  const { data, isPaidSearchOpen, isSearchOpen, texts } = setup;
  // The two filters are exact opposites, so an entry lands in one list and never in both.
  const free = data.searchProviders.filter(({ requiresApiKey }) => !requiresApiKey);
  const paid = data.searchProviders.filter(({ requiresApiKey }) => requiresApiKey);
  return (
    <section class="search">
      <button type="button" class="toggle" aria-expanded={isSearchOpen} onClick={() => setup.toggleSearch()}>
        <Icon path={CHEVRON} />
        {texts.desktopMessage("onboarding.step5.heading")}
        <span class="badge">{texts.desktopMessage("onboarding.step5.badge")}</span>
      </button>
      {isSearchOpen && (
        <div role="radiogroup" aria-label={texts.desktopMessage("onboarding.aria.searchProvider")}>
          <h2>{texts.fmt("searchFreeGroup")}</h2>
          {free.map((entry) => (
            <SearchCard key={entry.providerId} setup={setup} entry={entry} />
          ))}
          <button
            type="button"
            class="toggle"
            aria-expanded={isPaidSearchOpen}
            onClick={() => setup.togglePaidSearch()}
          >
            <Icon path={CHEVRON} />
            {texts.fmt("searchPaidGroup")}
            <span class="badge">{paid.length}</span>
          </button>
          {isPaidSearchOpen &&
            paid.map((entry) => <SearchCard key={entry.providerId} setup={setup} entry={entry} />)}
        </div>
      )}
    </section>
  );
}

function SearchCard({ setup, entry }: SetupProps & { readonly entry: SearchProviderCatalogEntry }) {
  const { data, form, texts } = setup;
  // This compares objects, not ids. It holds only if currentSearchProvider hands back the very
  // entry from the list; an equal copy would leave the card unpressed and its key field hidden.
  const isChosen = currentSearchProvider(form, data) === entry;
  return (
    <>
      <button
        type="button"
        class="card"
        aria-pressed={isChosen}
        onClick={() => setup.selectSearchProvider(entry.providerId)}
      >
        <b>{entry.label}</b>
        <span class="badge">{texts.fmt(entry.requiresApiKey ? "billingPaid" : "billingFree")}</span>
        <small>{texts.searchProviderNote(entry)}</small>
      </button>
      {isChosen && entry.requiresApiKey && <SearchKeyField setup={setup} entry={entry} />}
    </>
  );
}

/**
 * The key belongs to the form, not to one service: selectSearchProvider leaves it in place, so it
 * is still there after a switch to another paid service. Typing here clears the field's error but
 * keeps the result of a connection test, which does not depend on this key. The placeholder uses
 * || so that an empty text also falls through to the next choice.
 */
function SearchKeyField({ setup, entry }: SetupProps & { readonly entry: SearchProviderCatalogEntry }) {
  const { errors, form, texts } = setup;
  return (
    <div class="field">
      <label for="search-key">
        {texts.desktopMessage("onboarding.step5.searchKey")}
        <Star when />
      </label>
      <input
        id="search-key"
        class="control"
        type="password"
        autocomplete="new-password"
        spellcheck={false}
        required
        placeholder={entry.keyPlaceholder || entry.envKey || "SEARCH_API_KEY"}
        aria-invalid={Boolean(errors.searchApiKey)}
        aria-describedby="search-key-error"
        value={form.searchApiKey}
        onInput={({ currentTarget }) => setup.type("searchApiKey", currentTarget.value)}
      />
      <ErrorLine id="search-key-error" note={errors.searchApiKey} texts={texts} />
    </div>
  );
}
